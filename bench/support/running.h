#pragma once

#include <functional>
#include <stdexcept>

#include "support/instrument/panel.h"
#include "support/processor_share.h"
#include "support/rig.h"

namespace qelora::bench {

/// A program with its window shown, that has run for a while with settings from the panel.
template <typename Settings>
class Running {
 public:
  /// On a tone in noise.
  Running(const char* program, double rate_hz, double seconds, const std::function<void(Settings&)>& change = {})
      : Running(program, {.rate_hz = rate_hz, .inputs = {test::Sum({test::Sine(202.5, 1), test::Noise(2, 7)})}},
                seconds, change) {}

  Running(const char* program, const test::RigModule& module, double seconds,
          const std::function<void(Settings&)>& change = {})
      : rig_(module), process_(program) {
    const auto edit = [&](Settings& settings) {
      if (change) change(settings);
    };
    if (!panel_.Attach(process_.Id()) || !panel_.Edit<Settings>(edit)) throw std::runtime_error("no answer");
    client_.WaitSeconds(0, seconds);
  }

  double Load() { return PercentOfACore(process_.Id(), client_); }
  double Megabytes() const { return test::ResidentMegabytes(process_.Id()); }

 private:
  test::Rig rig_;
  test::Client client_;
  test::Process process_;
  test::Panel panel_;
};

}  // namespace qelora::bench
