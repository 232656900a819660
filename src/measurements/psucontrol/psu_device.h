#pragma once

#include <array>
#include <bitset>
#include <optional>

#include "measurements/psucontrol/psu_link.h"

namespace qelora::psucontrol {

/// All that is known of the supply at one moment.
struct Snapshot {
  Values readings = {};
  PsuState state;
  /// Whether the supply has told its status and acknowledged all four limits. Until then `state` is partly a guess.
  bool is_complete = false;
};

/// The supply and its last known state, which holds only what the supply has told or acknowledged.
/// Every operation is true when all its exchanges were answered.
class PsuDevice {
 public:
  explicit PsuDevice(platform::SerialLine& line) : link_(line) {}

  Snapshot Known() const { return {readings_, state_, has_status_ && acknowledged_.all()}; }

  /// Before it switches on, it repeats the limits that were not acknowledged, and all of them after a poll without an
  /// answer. It gives up if they still are not.
  bool SetOutputs(bool on);
  /// True also after a switching that was not acknowledged, until the supply tells its status.
  bool MayBeOn() const { return state_.outputs != 0 || outputs_in_doubt_; }
  bool SetBeep(bool on);
  bool SetTracking(int mode);
  bool SetDigitalSupply(DigitalSupply kind);
  /// The value is brought into the quantity's range.
  bool SetLimit(Quantity quantity, double value);
  bool SetLimits(const Values& limits);

  bool RefreshStatus();
  bool PollReadings();

  /// Sends a stored state. Outputs go off before the limits change, and on only after that.
  void ApplyState(const PsuState& wanted);
  /// Outputs off, sound on, ±10 V and 1 A.
  void LoadDefaults();

 private:
  bool RepeatOwedLimits();

  PsuLink link_;
  Values readings_ = {};
  PsuState state_;
  bool has_status_ = false;
  bool outputs_in_doubt_ = false;
  std::bitset<kQuantities.size()> acknowledged_;
  std::array<std::optional<float>, kQuantities.size()> owed_limits_;
};

}  // namespace qelora::psucontrol
