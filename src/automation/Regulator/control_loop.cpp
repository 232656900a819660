#include "automation/Regulator/control_loop.h"

#include <algorithm>
#include <cmath>

namespace qelora::regulator {

StepResult ControlLoop::Step(const Settings& settings, bool is_on, double measured) {
  if (!is_on) {
    steps_ = 0;
    law_ = {};
    drive_.reset();
    return ResultOf(settings, measured);
  }

  const bool is_first = steps_ == 0;
  if (is_first) law_.Restart();
  profile_value_ = profile_.ValueAt(static_cast<double>(steps_++) / kStepsPerSecond);
  misses_ = std::isfinite(measured) ? 0 : std::min(misses_ + 1, kMostMisses);
  if (misses_ == 0) drive_ = law_.Step(settings, measured, ResultOf(settings, measured).set_value);
  if (misses_ == kMostMisses) SwitchOff();

  StepResult result = ResultOf(settings, measured);
  result.is_first = is_first;
  return result;
}

StepResult ControlLoop::LoseInput(const Settings& settings) {
  SwitchOff();
  return ResultOf(settings, NAN);
}

StepResult ControlLoop::ResultOf(const Settings& settings, double measured) const {
  const double set_value = settings.hold_level ? double{settings.set_value} : profile_value_;
  const double scale = settings.hold_level ? set_value : profile_.LargestValue();
  return {drive_, measured, set_value, drive_ ? drive_->shown_share * scale : 0};
}

}  // namespace qelora::regulator
