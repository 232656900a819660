#pragma once

#include <optional>
#include <vector>

#include "gateways/mbbridge/interface_boards.h"
#include "gateways/mbbridge/parameter_write.h"

namespace qelora::mbbridge {

/// Does what other programs ask through "MyDataVinto": docs/formats/sensor-maps.md. It writes only its own fields
/// there, and never over a request that has come meanwhile.
class MapService {
 public:
  MapService(formats::SensorMap& map, InterfaceTable& interfaces, InterfaceBoards& boards, SensorTable& sensors,
             const ChannelExchange& exchange, const SensorLog& log, const platform::Clock& clock);

  /// Call it twice a second.
  void FollowState();
  /// Call it every 50 ms: takes one write slot of each interface, and sends the writes whose time has come.
  void ForwardWrites();
  /// Takes the reply to one of its own requests, and asks for the next piece.
  void MapTransferStep(int interface, const SensorTransfer& reply);

 private:
  /// A sensor, or with the node -1 a board.
  struct Target {
    SensorAddress address;
    std::uint32_t interface_serial = 0;

    bool IsBoard() const { return address.node < 0; }
    bool operator==(const Target&) const = default;
  };

  struct Read {
    Target target;
    formats::MapState state = formats::MapState::kReadingValues;
    ParameterAreas areas = {};
    Time asked = {};
    int retries = 0;
    int ticks = 0;

    SensorTransfer Request(int chunk_registers) const;
  };

  struct Shown {
    Target target;
    ParameterAreas areas;
    std::optional<int> new_node = {};  ///< The address that the sensor has been given since.
  };

  /// Whether somebody answers at an address that a sensor is to get.
  struct Question {
    SensorAddress address;
    Time asked;
    std::optional<bool> is_answered = {};
  };

  struct LateWrite {
    Time due;
    int interface = 0;
    std::vector<formats::ModbusTransfer> requests;
  };

  std::optional<Target> RequestedTarget();
  /// A sensor that has just got another address is read there.
  void BeginRead(std::optional<int> new_node = {});
  void AskForPiece();
  void RetryRead();
  void EndRead(bool is_whole);
  void ShowAreas(const ParameterAreas& areas);
  void Finish(formats::MapState from, Shown shown);

  void Write();
  void WriteBoard(QByteArrayView edited);
  void WriteSensor(QByteArrayView edited);
  /// Empty until that is known: then it is to be called again.
  std::optional<bool> DoesAnswer(SensorAddress address);
  void TakeWriteSlot(int interface, formats::WriteSlot& slot);
  void Enqueue(int interface, std::span<const formats::ModbusTransfer> writes);
  void LogRefusal(SensorAddress sensor, const QString& reason) const;

  formats::SensorMap& map_;
  InterfaceTable& interfaces_;
  InterfaceBoards& boards_;
  SensorTable& sensors_;
  const ChannelExchange& exchange_;
  const SensorLog& log_;
  const platform::Clock& clock_;

  std::optional<Read> read_;
  std::optional<Shown> shown_;  ///< Whose areas the map holds, as they were read or last written.
  Time pause_end_;
  std::optional<Question> question_;
  std::vector<LateWrite> late_writes_;
};

}  // namespace qelora::mbbridge
