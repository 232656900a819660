#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <vector>

#include "drivers/boards/board.h"
#include "simulator/sensors/smart_sensor.h"

namespace qelora::simulator {

/// A board of the rig, with what it keeps from one opening to the next: its EEPROM word and its sensors.
class SimulatedBoard : public std::enable_shared_from_this<SimulatedBoard> {
 public:
  SimulatedBoard(BoardSpec spec, const platform::Clock& clock);

  const BoardSpec& spec() const { return spec_; }
  const platform::Clock& clock() const { return clock_; }

  std::unique_ptr<drivers::SerialBoard> OpenSerial();
  std::unique_ptr<drivers::SpiBoard> OpenSpi();

  /// What its sensors reply.
  QByteArray Answer(QByteArrayView request, formats::RtuCarrier carrier);

  std::atomic<std::uint32_t> line_word;
  std::atomic<bool> is_plugged = true;

 private:
  const BoardSpec spec_;
  const platform::Clock& clock_;
  std::mutex mutex_;
  std::vector<SmartSensor> sensors_;
};

}  // namespace qelora::simulator
