#pragma once

#include <memory>
#include <vector>

#include "generators/common/control/port.h"
#include "platform/clock.h"

namespace qelora::randshake {

/// The linear average of a second's blocks, each of twice as many samples as there are lines.
struct Spectrum {
  static constexpr double kAveragingS = 1;

  /// In the channel's unit squared per Hz.
  std::vector<float> density;
  /// When its last block ended.
  platform::Clock::SteadyTime completed;
};

/// Where the control loop gets its spectra. It is asked on the law's thread.
class SpectrumSource {
 public:
  /// Of the test's number of lines. Null while the channel has none, and when its analyser has ended.
  virtual std::shared_ptr<const Spectrum> Newest(shaker::ChannelId channel) = 0;

 protected:
  ~SpectrumSource() = default;
};

}  // namespace qelora::randshake
