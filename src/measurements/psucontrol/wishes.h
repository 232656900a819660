#pragma once

#include <map>
#include <optional>

#include "measurements/psucontrol/psu_state.h"
#include "platform/clock.h"

namespace qelora::psucontrol {

/// What a user or a host can set, by the host's codes.
enum class Setting {
  kVoltageLimit1 = kVoltage1,  ///< `Setting{quantity}` is a quantity's limit.
  kVoltageLimit2,
  kCurrentLimit1,
  kCurrentLimit2,
  kTracking,
  kBeep,
  kDigitalSupply,
  kOutputs = 8,
};

struct Wish {
  Setting setting;
  float value;
};

/// What is wanted of the supply, until it is acknowledged. Limits and "off" wait for that as long as it takes. All else
/// lapses once the supply has been silent for 5 s, or has answered for 20 s without taking it: whoever wanted it no
/// longer expects a change. Outputs that were to go on are then to be off.
class Wishes {
 public:
  explicit Wishes(const platform::Clock& clock = platform::ClockThroughSleep()) : clock_(clock) {}

  /// Adds what the last start has left, unless something else is already wanted there.
  void Restore(Wish wish);

  /// It takes the place of an earlier one for the same setting. True when the outputs are to be switched, which does
  /// not wait for a poll. A host may repeat all its wishes, or change one, faster than the line can carry them: the
  /// supply is polled all the same.
  bool Add(Wish wish);

  /// The next to send, each three times at most between two polls. "Off" comes first, and "on" once no limit is owed.
  std::optional<Wish> Next();
  /// The supply has answered, whatever it was asked. True when it was silent before and "off" is owed, which is then
  /// the next to send.
  bool NoteSignOfLife();
  void NoteAnswer(const Wish& sent, bool acknowledged);

  /// After a bad poll nobody knows what the acknowledgements since the last good one were for.
  void NotePoll(bool good, bool outputs_on);

  /// To be called with the outputs on. A reading beyond its limit tells that the supply has other limits: a command was
  /// damaged on the line, or its power was cut and it has come back on. So they are repeated.
  void NoteReadings(const Values& readings);

  /// Whether anything has ever been wanted of that setting.
  bool Knows(Setting setting) const { return entries_.contains(setting); }
  Values Limits() const;
  /// From when "on" is wanted until a poll tells what has become of that.
  bool IsSwitchingOn() const;
  /// What the next start is to restore there in place of what the supply has: an owed "off", and what this start was to
  /// restore and the supply has yet to take. Whatever else was wanted in vain must not come true then.
  std::optional<float> OwedNextTime(Setting setting) const;
  /// Whether the outputs are to be on; empty when nothing is owed there.
  std::optional<bool> OwedOutputs() const;

 private:
  static constexpr int kMostAttempts = 3;

  enum class Progress { kOwed, kLapsed, kAcknowledged, kDone };
  struct Entry {
    float value;
    platform::Clock::SteadyTime since;
    Progress progress = Progress::kOwed;
    int attempts = 0;  ///< Since the last poll.
    int successes = 0;
    bool is_stored = false;  ///< It comes from `Restore`.

    bool IsDue() const { return progress == Progress::kOwed && attempts < kMostAttempts; }
    /// It changes faster than it can be sent.
    bool OutrunsLine() const { return successes >= kMostAttempts; }
  };

  void Lapse();
  /// The supply has left something unanswered. It may have had its power cut, so the limits are repeated before it is
  /// switched on, and it may have come back on, as from a query "VOUT1" that has lost its first letter: so "off" is
  /// repeated at once, unless somebody had switched on at the supply itself.
  void NoteDisturbance();
  void RepeatLimits();

  const platform::Clock& clock_;
  std::map<Setting, Entry> entries_;
  platform::Clock::SteadyTime last_heard_;
  bool is_off_renewed_ = false;  ///< Since the last poll: a supply that refuses "off" must be polled all the same.
  bool limits_in_doubt_ = false;
  bool were_off_ = false;  ///< At the last good poll.
};

}  // namespace qelora::psucontrol
