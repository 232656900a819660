#include "automation/Regulator/control_loop.h"

#include <algorithm>
#include <cmath>

#include "dsp/statistics.h"

namespace qelora::regulator {
namespace {

/// What a drive that is held may still ask for, since the limits may be new. It never asks for more than before.
double Limited(double value, double lowest, double highest) {
  return std::clamp(value, std::min({lowest, highest, 0.0}), std::max({lowest, highest, 0.0}));
}

Drive Limited(Drive drive, const Settings& settings) {
  for (double* level : {&drive.level, &drive.sine_peak}) *level = Limited(*level, settings.out_min, settings.out_max);
  drive.duty = Limited(drive.duty, settings.duty_min / 100, settings.duty_max / 100);
  return drive;
}

}  // namespace

double MeanAfterGap(std::span<const float> block, double rate_hz) {
  std::span<const float> after_gap = dsp::AfterLastGap(block);
  if (after_gap.size() < block.size()) {
    const std::size_t step = std::max<std::int64_t>(std::llround(rate_hz * kStepS), 1);
    after_gap = after_gap.last(after_gap.size() / step * step);
  }
  return after_gap.empty() ? NAN : dsp::Mean(after_gap);
}

StepResult ControlLoop::Step(const Settings& settings, bool is_on, double measured) {
  if (!is_on) {
    steps_ = 0;
    law_ = {};
    drive_.reset();
    return ResultOf(settings, measured);
  }

  const bool is_first = steps_ == 0;
  if (is_first) law_.Restart();
  profile_value_ = ProfileValue().value_or(0);
  ++steps_;
  misses_ = std::isfinite(measured) ? 0 : std::min(misses_ + 1, kMostMisses);
  if (misses_ == 0) {
    drive_ = law_.Step(settings, measured, ResultOf(settings, measured).set_value);
  } else if (drive_) {
    drive_ = Limited(*drive_, settings);
  }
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
