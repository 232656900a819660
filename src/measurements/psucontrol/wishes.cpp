#include "measurements/psucontrol/wishes.h"

#include <algorithm>
#include <cmath>

namespace qelora::psucontrol {
namespace {

constexpr std::chrono::seconds kLongestSilence{5};
/// Also for a supply that answers: a wish that it refuses must not come true when the user no longer thinks of it. But
/// a slow one may need 3 s for each limit before it is switched on.
constexpr std::chrono::seconds kLongestWait{20};

/// The supply's meters are not exact.
constexpr float kMeterFactor = 1.05F;
constexpr float kMeterOffset = 0.1F;

constexpr Setting kSendingOrder[] = {
    Setting::kTracking,      Setting::kDigitalSupply, Setting::kBeep,          Setting::kVoltageLimit1,
    Setting::kVoltageLimit2, Setting::kCurrentLimit1, Setting::kCurrentLimit2, Setting::kOutputs,
};

bool IsLimit(Setting setting) {
  return setting <= Setting::kCurrentLimit2;
}

/// Whether it is sent for as long as it takes.
bool Lasts(Setting setting, float value) {
  return IsLimit(setting) || ((setting == Setting::kOutputs || setting == Setting::kDigitalSupply) && value == 0);
}

}  // namespace

void Wishes::Restore(Wish wish) {
  if (Knows(wish.setting)) return;
  Add(wish);
  entries_[wish.setting].is_stored = true;
}

bool Wishes::Add(Wish wish) {
  Lapse();
  const bool is_switch = wish.setting == Setting::kOutputs;
  const bool is_on = wish.value != 0;
  const bool is_known = Knows(wish.setting);
  Entry& entry = entries_[wish.setting];
  const bool is_repeated = is_known && entry.value == wish.value;
  const bool is_under_way = is_repeated && entry.progress != Progress::kDone && entry.progress != Progress::kLapsed;
  entry.value = wish.value;
  entry.since = clock_.Now();
  entry.is_stored &= is_repeated && entry.progress != Progress::kDone;
  if (is_under_way && (!is_switch || is_on)) return false;
  entry.progress = Progress::kOwed;
  if (!is_switch) return false;
  if (!is_repeated) entry.attempts = 0;
  // Somebody may have changed the limits at the supply itself.
  if (is_on) RepeatLimits();
  return !is_under_way && (!is_repeated || were_off_ == is_on);
}

std::optional<Wish> Wishes::Next() {
  Lapse();
  const std::optional<bool> outputs = OwedOutputs();
  if (outputs == false) {
    if (entries_[Setting::kOutputs].IsDue()) return Wish{Setting::kOutputs, 0};
    // It may hear again long before it is heard.
    if (clock_.Now() - last_heard_ > kLongestSilence) return std::nullopt;
  }
  bool owes_limit = false;
  for (const Setting setting : kSendingOrder) {
    const auto entry = entries_.find(setting);
    if (entry == entries_.end() || entry->second.progress != Progress::kOwed) continue;
    owes_limit |= IsLimit(setting) && !entry->second.OutrunsLine();
    if (!entry->second.IsDue() || (setting == Setting::kOutputs && owes_limit)) continue;
    if (setting == Setting::kOutputs && limits_in_doubt_) {
      RepeatLimits();
      return Next();
    }
    return Wish{setting, entry->second.value};
  }
  return std::nullopt;
}

bool Wishes::NoteSignOfLife() {
  Lapse();
  const platform::Clock::SteadyTime now = clock_.Now();
  const bool was_silent = now - std::exchange(last_heard_, now) > kLongestSilence;
  if (!was_silent || OwedOutputs() != false || std::exchange(is_off_renewed_, true)) return false;
  entries_[Setting::kOutputs].attempts = 0;
  return true;
}

void Wishes::NoteAnswer(const Wish& sent, bool acknowledged) {
  if (!acknowledged) NoteDisturbance();
  Entry& entry = entries_[sent.setting];
  ++entry.attempts;
  entry.successes += acknowledged;
  // Another may have taken its place meanwhile.
  if (acknowledged && entry.value == sent.value) entry.progress = Progress::kAcknowledged;
}

void Wishes::NotePoll(bool good, bool outputs_on) {
  is_off_renewed_ = false;
  for (auto& [setting, entry] : entries_) {
    entry.attempts = entry.successes = 0;
    if (good && entry.progress == Progress::kLapsed) entry.progress = Progress::kDone;
    if (entry.progress != Progress::kAcknowledged) continue;
    const bool is_missed = !good || (setting == Setting::kOutputs && outputs_on);
    entry.progress = is_missed && Lasts(setting, entry.value) ? Progress::kOwed : Progress::kDone;
  }
  if (good) {
    were_off_ = !outputs_on;
  } else {
    NoteDisturbance();
  }
}

void Wishes::NoteReadings(const Values& readings) {
  const Values limits = Limits();
  const bool is_exceeded = std::ranges::any_of(kQuantities, [&](Quantity quantity) {
    return std::abs(readings[quantity]) > kMeterFactor * std::abs(limits[quantity]) + kMeterOffset;
  });
  if (is_exceeded) RepeatLimits();
}

void Wishes::NoteDisturbance() {
  limits_in_doubt_ = true;
  const auto outputs = entries_.find(Setting::kOutputs);
  if (were_off_ && outputs != entries_.end() && outputs->second.value == 0) outputs->second.progress = Progress::kOwed;
}

void Wishes::RepeatLimits() {
  limits_in_doubt_ = false;
  for (auto& [setting, entry] : entries_) {
    if (IsLimit(setting)) entry = {entry.value, entry.since};
  }
}

Values Wishes::Limits() const {
  Values limits{};
  for (const Quantity quantity : kQuantities) {
    if (const auto entry = entries_.find(Setting{quantity}); entry != entries_.end()) {
      limits[quantity] = entry->second.value;
    }
  }
  return limits;
}

bool Wishes::IsSwitchingOn() const {
  const auto outputs = entries_.find(Setting::kOutputs);
  return outputs != entries_.end() && outputs->second.value != 0 && outputs->second.progress != Progress::kDone;
}

std::optional<float> Wishes::OwedNextTime(Setting setting) const {
  const auto entry = entries_.find(setting);
  if (entry == entries_.end() || entry->second.progress > Progress::kLapsed) return std::nullopt;
  const float value = entry->second.value;
  return entry->second.is_stored || Lasts(setting, value) ? std::optional(value) : std::nullopt;
}

std::optional<bool> Wishes::OwedOutputs() const {
  const auto outputs = entries_.find(Setting::kOutputs);
  if (outputs == entries_.end() || outputs->second.progress != Progress::kOwed) return std::nullopt;
  return outputs->second.value != 0;
}

void Wishes::Lapse() {
  const platform::Clock::SteadyTime now = clock_.Now();
  for (auto& [setting, entry] : entries_) {
    if (entry.progress != Progress::kOwed || Lasts(setting, entry.value)) continue;
    if (now - std::max(entry.since, last_heard_) <= kLongestSilence && now - entry.since <= kLongestWait) continue;
    if (setting == Setting::kOutputs) {
      entry = {0, now};
    } else {
      entry.progress = Progress::kLapsed;
    }
  }
}

}  // namespace qelora::psucontrol
