#pragma once

#include <QByteArray>
#include <cstdint>
#include <optional>
#include <vector>

#include "simulator/sensors/sensor_rig.h"

namespace qelora::simulator {

/// The time in a simulated sensor.
struct SensorTime {
  double running_s = 0;  ///< Since it was plugged in.
  double clock_s = 0;    ///< What its clock shows, since 1970.
};

/// The samples of one channel of a simulated sensor. Blocks are numbered from the first read at the present rate.
class SampleSource {
 public:
  explicit SampleSource(SensorChannelSpec spec) : spec_(std::move(spec)) {}

  bool HasIntegers() const { return spec_.data == SensorData::kIntegerBlocks; }
  void SetRate(float rate_hz);

  float ValueAt(SensorTime now) const;
  /// The answer to a poll for at most so many bytes.
  QByteArray Read(SensorTime now, int most_bytes);

 private:
  std::vector<double> Render(std::int64_t first, std::int64_t count) const;
  /// The last whole second of the clock that is not after the sample, and the first sample of a second.
  std::int64_t SecondOf(std::int64_t sample) const;
  std::int64_t FirstSampleOf(std::int64_t second) const;
  QByteArray TakeFloats(std::int64_t count);
  QByteArray TakeIntegers(std::int64_t count);

  SensorChannelSpec spec_;
  std::optional<double> start_running_s_;
  double start_clock_s_ = 0;
  std::int64_t next_ = 0;
};

}  // namespace qelora::simulator
