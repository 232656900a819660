#pragma once

#include <functional>
#include <map>

#include "gateways/mbbridge/board_link.h"
#include "gateways/mbbridge/sensor_table.h"

namespace qelora::mbbridge {

/// The serial string as a hexadecimal number, or else 1 and the sum of its characters.
std::uint32_t BoardSerialNumber(const QString& text);

/// Keeps an interface entry and a row for each board on the bus. A board keeps its entry as long as it is there.
class InterfaceBoards {
 public:
  /// Without a bus there are no boards. `on_reply` is called on the boards' threads.
  InterfaceBoards(drivers::BoardBus* bus, InterfaceTable& interfaces, formats::SensorMap& map, SensorTable& sensors,
                  const platform::Clock& clock, std::function<void()> on_reply);
  /// Closes the boards.
  ~InterfaceBoards();

  bool TakeChange() { return bus_ && bus_->TakeChange(); }
  /// Also opens again the boards that could not be opened or have failed.
  void EnumerateInterfaceBoards();

  /// All zeros unless the entry is an RS-485 board that was opened.
  LineWord LineOf(int interface) const;
  /// Stores the setting in an RS-485 board and opens its line anew; false when it was not stored.
  bool ReopenInterfaceBoard(int interface, LineWord line);

 private:
  struct Board {
    drivers::BoardInfo info;
    LineWord line = {};
  };

  void Place(int interface, const drivers::BoardInfo& info);
  void Remove(int interface);
  void OpenInterfaceBoard(int interface);
  BoardExchange OpenLine(Board& board) const;
  void ShowLine(int interface) const;

  drivers::BoardBus* const bus_;
  InterfaceTable& interfaces_;
  formats::SensorMap& map_;
  SensorTable& sensors_;
  const platform::Clock& clock_;
  const std::function<void()> on_reply_;
  std::map<int, Board> boards_;  ///< By interface.
};

}  // namespace qelora::mbbridge
