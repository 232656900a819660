#pragma once

#include <array>
#include <optional>

#include "graphs/xytrace/instruments.h"
#include "platform/clock.h"

namespace qelora::xytrace {

/// Makes points of the two meters' readings.
class Pairing {
 public:
  explicit Pairing(const platform::Clock& clock) : clock_(clock) {}

  /// The newest reading of each axis, when this one comes within 30 ms of the one before it, of either axis. Where one
  /// axis sets the `pace`, each of its readings and no other gives them.
  std::optional<std::array<float, 2>> Take(Axis axis, float value, std::optional<Axis> pace = {});
  /// There is no point until both axes have given a reading again.
  void Restart() { newest_ = {}; }

 private:
  const platform::Clock& clock_;
  std::array<std::optional<float>, 2> newest_;
  platform::Clock::SteadyTime last_time_;
};

}  // namespace qelora::xytrace
