#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "automation/Regulator/control_law.h"
#include "automation/Regulator/profile.h"

namespace qelora::regulator {

struct StepResult {
  /// Empty when the output is to be off.
  std::optional<Drive> drive;
  /// Not finite when there was no measurement.
  double measured = 0;
  double set_value = 0;
  /// The output on the scale of the set value.
  double output_trace = 0;
  /// Whether a run of the regulation begins with this step.
  bool is_first = false;
};

/// The mean of the block. After a gap in it only whole steps count, over which mains hum comes to nothing: with less
/// than one it is no number.
double MeanAfterGap(std::span<const float> block, double rate_hz);

/// The regulator without its server: the set value, the law, and what happens when measurements fail.
class ControlLoop {
 public:
  /// So many steps in a row without a measurement switch the output off.
  static constexpr int kMostMisses = 10;

  void SetProfile(Profile profile) { profile_ = std::move(profile); }
  /// The next step begins the profile and the PID law anew.
  void Restart() { steps_ = 0; }
  /// Lets the profile's time pass without steps.
  void Skip(std::int64_t steps) {
    steps_ += steps_ > 0 ? steps : 0;
    SwitchOff();
  }

  /// Whether the next step would have no set value, as the profile has ended or is empty.
  bool HasProfileEnded(const Settings& settings) const { return !settings.hold_level && !ProfileValue(); }
  StepResult Step(const Settings& settings, bool is_on, double measured);
  /// For an input that has stopped: the output is off until the next measurement.
  StepResult LoseInput(const Settings& settings);

 private:
  /// The plant then goes its own way, so the PID law begins anew: with its memory it would drive a heater that has
  /// cooled far above the level that it needs.
  void SwitchOff() {
    drive_.reset();
    law_.Restart();
  }
  std::optional<double> ProfileValue() const { return profile_.ValueAt(static_cast<double>(steps_) / kStepsPerSecond); }
  StepResult ResultOf(const Settings& settings, double measured) const;

  Profile profile_;
  ControlLaw law_;
  std::int64_t steps_ = 0;  ///< since the run began
  int misses_ = 0;
  double profile_value_ = 0;
  std::optional<Drive> drive_;
};

}  // namespace qelora::regulator
