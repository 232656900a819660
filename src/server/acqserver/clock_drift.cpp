#include "server/acqserver/clock_drift.h"

#include <algorithm>
#include <cmath>

namespace qelora::acqserver {
namespace {

constexpr int kNone = -1;

/// Less is not told: a busy computer may be as late with every sample for a while, and each change breaks the blocks of
/// readers that compare modules.
constexpr int kStepMs = 20;
/// Clocks that are no further apart are told as one.
constexpr double kSameClockMs = 10;

/// A judgement waits for the least lag of so long a stretch. It grows with the time since the start, so that a line
/// that is slow for a while moves nothing; meanwhile a clock is taken to drift as it did.
constexpr double kShortestStretchS = 3;
constexpr double kLongestStretchS = 60;
constexpr double kStretchShare = 0.2;
/// A module that samples rarely takes longer.
constexpr int kFewestLooks = 100;
/// By then at least one stretch was not late as a whole. Against a later one, a clock that has changed its pace would
/// be taken to have had the new pace all along.
constexpr double kEarlyS = 60;
/// In a shorter run what the computer is late says more than the clock.
constexpr double kLongRunS = 30;

}  // namespace

void ClockDrift::Begin(const ChannelTable& table, double now_s) {
  if (std::exchange(has_run_, false)) {
    FollowList(table);
    EndRun();
  }
  for (Clock& clock : clocks_) {
    clock = {.module = clock.module, .usual_loss = clock.usual_loss, .earlier_ms = clock.earlier_ms};
  }
  began_s_ = now_s;
  next_judgement_s_ = now_s + kShortestStretchS;
  FollowList(table);
}

void ClockDrift::EndRun() {
  double end_s = 0;
  // A module that is away brings its samples back, and is no measure for the others until then.
  std::ranges::stable_partition(clocks_, &Clock::rings);
  for (const Clock& clock : clocks_) {
    const double reached_s = clock.rings ? clock.rings->Time() : 0;
    if (reached_s > 0) end_s = std::max(end_s, reached_s + clock.told_ms / 1000.0);
  }
  NoteChange(end_s);
  if (end_s == 0) changes_ = 0;  // Time zero has moved, and nothing is left of what was before.
}

void ClockDrift::NoteChange(double until_s) {
  const std::size_t place = changes_++ % Clock::kChanges;
  changed_s_[place] = until_s;
  for (Clock& clock : clocks_) clock.earlier_ms[place] = clock.told_ms;
}

void ClockDrift::FollowList(const ChannelTable& table) {
  for (Clock& clock : clocks_) {
    clock.rings = nullptr;
    clock.count = Clock::kNever;
  }
  clock_of_.clear();
  for (const ChannelRings* rings : table.Listed()) {
    const ChanEntryS& entry = rings->entry();
    clock_of_.push_back(kNone);
    if (IsPublished(entry.Kind)) continue;
    const std::optional<std::int32_t> module = ModuleOf(entry);
    auto clock = std::ranges::find(clocks_, module, &Clock::module);
    if (clock == clocks_.end()) clock = clocks_.insert(clock, {.module = module});
    if (!clock->rings && !IsAway(entry.Kind)) clock->rings = rings;
    clock_of_.back() = static_cast<int>(clock - clocks_.begin());
  }
  Write();
}

std::optional<std::int32_t> ClockDrift::ModuleOf(const ChanEntryS& entry) const {
  const auto& modules = entry.Kind == ChannelKind::kDac ? info_.ModuleDac : info_.Module;
  if (entry.ModuleIndex >= 0 && modules[entry.ModuleIndex].Info.adc_external_clock != 0) return std::nullopt;
  return entry.ChanId >> 8;
}

void ClockDrift::Look(double now_s) {
  has_run_ = true;
  for (Clock& clock : clocks_) {
    if (!clock.rings) continue;
    // One that stands still is held up. By the first look the start may only have put it in its place.
    const std::int64_t before = std::exchange(clock.count, clock.rings->Count());
    if (before == Clock::kNever || before == clock.count) continue;
    const double behind_s = now_s - clock.rings->UncorrectedTime();
    if (behind_s < clock.least.behind_s) clock.least = {now_s, behind_s};
    ++clock.looks;
  }
  if (now_s >= next_judgement_s_) Judge(now_s);
  Tell(now_s);
}

double ClockDrift::LossOf(const ChannelRings& input) const {
  const auto clock = std::ranges::find(clocks_, ModuleOf(input.entry()), &Clock::module);
  return clock != clocks_.end() ? clock->usual_loss : 0;
}

void ClockDrift::Judge(double now_s) {
  const double run_s = now_s - began_s_;
  next_judgement_s_ = now_s + std::clamp(kStretchShare * run_s, kShortestStretchS, kLongestStretchS);
  for (Clock& clock : clocks_) {
    if (clock.looks < kFewestLooks) continue;
    clock.looks = 0;
    const Sighting least = std::exchange(clock.least, {});
    std::optional<double> loss;
    for (const Sighting& early : clock.early) {
      // Two sightings close together would magnify what each of them is off.
      const double between_s = least.time_s - early.time_s;
      if (between_s <= run_s / 2) continue;
      // Samples that came late at first would hide a loss, so the most that any sighting tells is true.
      const double lost = (least.behind_s - early.behind_s) / between_s;
      loss = std::max(loss.value_or(lost), lost);
    }
    if (loss) {
      // What was held up for a whole stretch is further behind than in the next one, and no clock is.
      const double change_s = (*loss - std::exchange(clock.judged_loss, *loss)) * run_s;
      if (std::abs(change_s) * 1000 < kStepMs) clock.loss = *loss;
      if (run_s > kLongRunS) clock.usual_loss = clock.loss;
    }
    if (run_s < kEarlyS) clock.early.push_back(least);
  }
}

void ClockDrift::Tell(double now_s) {
  if (clocks_.size() < 2) return;
  const auto drifted_ms = [&](const Clock& clock) {
    return (clock.loss - clocks_.front().loss) * (now_s - began_s_) * 1000;
  };
  const auto is_off = [&](const Clock& clock) {
    return clock.rings && std::abs(drifted_ms(clock) - clock.told_ms) >= kStepMs;
  };
  if (std::ranges::none_of(clocks_, is_off)) return;

  // What clients can read by now stays where it is.
  double until_s = 0;
  for (const Clock& clock : clocks_) {
    if (clock.rings) until_s = std::max(until_s, clock.rings->Time() + clock.told_ms / 1000.0);
  }
  NoteChange(until_s);
  for (const Clock& clock : clocks_) {
    if (!is_off(clock)) continue;
    const double clock_ms = drifted_ms(clock);
    const int told_ms = kStepMs * static_cast<int>(std::lround(clock_ms / kStepMs));
    for (Clock& other : clocks_) {
      if (std::abs(drifted_ms(other) - clock_ms) < kSameClockMs) other.told_ms = told_ms;
    }
  }
  Write();
}

void ClockDrift::Write() {
  const auto write = [&](auto& words, auto told_ms) {
    for (std::size_t index = 0; index < clock_of_.size(); ++index) {
      words[index] = clock_of_[index] == kNone ? 0 : told_ms(clocks_[clock_of_[index]]);
    }
  };
  for (std::size_t place = 0; place < Clock::kChanges; ++place) {
    ledger_.earlier_drifts[place].until_s = changed_s_[place];
    write(ledger_.earlier_drifts[place].drifted_ms, [=](const Clock& clock) { return clock.earlier_ms[place]; });
  }
  ledger_.drift_changes = changes_;
  write(ledger_.drifted_ms, [](const Clock& clock) { return clock.told_ms; });
}

}  // namespace qelora::acqserver
