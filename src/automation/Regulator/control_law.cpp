#include "automation/Regulator/control_law.h"

#include <algorithm>
#include <cmath>

namespace qelora::regulator {
namespace {

double ShareOf(double part, double whole) {
  return whole != 0 ? part / whole : 0;
}

}  // namespace

Drive ControlLaw::Step(const Settings& settings, double measured, double set_value) {
  const double error = settings.invert ? set_value - measured : measured - set_value;
  return settings.pid_mode ? StepPid(settings, error) : StepTwoPosition(settings, error);
}

Drive ControlLaw::StepTwoPosition(const Settings& settings, double error) {
  if (std::abs(error) > settings.tolerance) relay_ = error < 0;
  const bool is_on = relay_.value_or(false);
  const double level = is_on ? settings.out_max : settings.out_min;
  return {.line_high = is_on,
          .level = relay_ ? level : 0,
          .sine_peak = level,
          .duty = (is_on ? settings.duty_max : settings.duty_min) / 100,
          .wave_ends_high = !is_on,
          .lamp = is_on,
          .shown_share = ShareOf(level / 2, settings.out_max)};
}

Drive ControlLaw::StepPid(const Settings& settings, double error) {
  const double smoothed = std::lerp(error, pid_.error, std::exp(-kStepS / settings.tk));
  const double change = smoothed - pid_.error;
  double output = pid_.output;
  if (settings.use_p) output -= change * settings.kp;
  if (settings.use_i) output -= settings.ki * smoothed * settings.kp;
  if (settings.use_d) output -= (change - pid_.change) * settings.kd * settings.kp;
  // The limited output is the law's own state, so the integral cannot wind up.
  output = std::min<double>(std::max<double>(output, settings.out_min), settings.out_max);
  pid_ = {output, smoothed, change};

  const double share_of_range = ShareOf(output - settings.out_min, settings.out_max - settings.out_min);
  const bool is_plain_level = !settings.output_digital && !settings.pwm && !settings.amplitude_modulation;
  return {.level = output,
          .sine_peak = output,
          .duty = std::lerp(double{settings.duty_min}, double{settings.duty_max}, share_of_range) / 100,
          .lamp = is_plain_level && smoothed < 0,
          .shown_share = ShareOf(output, settings.out_max)};
}

}  // namespace qelora::regulator
