#pragma once

#include <QByteArray>
#include <QString>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "drivers/boards/board.h"
#include "simulator/sensors/simulated_board.h"

namespace qelora::simulator {

/// The boards of a rig file, which `TakeChange` reads again. A bad file is reported and changes nothing.
class RigBoardBus : public drivers::BoardBus {
 public:
  using ErrorSink = std::function<void(const QString&)>;

  RigBoardBus(QString path, const platform::Clock& clock, ErrorSink report);

  std::vector<drivers::BoardInfo> List() override;
  bool TakeChange() override;
  std::unique_ptr<drivers::SerialBoard> OpenSerial(const drivers::BoardInfo& board) override;
  std::unique_ptr<drivers::SpiBoard> OpenSpi(const drivers::BoardInfo& board) override;

  /// Any thread may ask this.
  std::optional<in_addr> GatewayAdapter() const;

 private:
  /// Each returns whether a board came or went.
  bool Reload();
  bool Apply(SensorRig rig);
  SimulatedBoard* Find(const drivers::BoardInfo& board) const;

  const QString path_;
  const platform::Clock& clock_;
  const ErrorSink report_;
  QByteArray text_;
  std::vector<std::shared_ptr<SimulatedBoard>> boards_;
  int last_location_ = 0;
  mutable std::mutex adapter_mutex_;
  std::optional<in_addr> adapter_;
};

}  // namespace qelora::simulator
