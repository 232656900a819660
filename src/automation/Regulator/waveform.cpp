#include "automation/Regulator/waveform.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace qelora::regulator {

void Waveform::Render(const Settings& settings, const Drive& drive, double rate_hz, std::span<float> millivolts) {
  const double periods_per_sample = settings.pwm_frequency / rate_hz;
  const auto render = [&](auto level_at) {
    for (float& sample : millivolts) {
      sample = static_cast<float>(level_at(phase_));
      phase_ += periods_per_sample;
      if (phase_ >= 1) phase_ -= std::floor(phase_);
    }
  };
  if (settings.pwm) {
    render([&](double phase) -> double {
      const bool is_high = drive.wave_ends_high ? phase >= 1 - drive.duty : phase < drive.duty;
      return is_high ? settings.out_max : settings.out_min;
    });
  } else if (settings.amplitude_modulation) {
    render([&](double phase) { return drive.sine_peak * std::sin(static_cast<float>(2 * std::numbers::pi * phase)); });
  } else {
    std::ranges::fill(millivolts, static_cast<float>(drive.level));
  }
}

}  // namespace qelora::regulator
