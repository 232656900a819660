#include "graphs/stripchart/recorder.h"

#include <algorithm>
#include <cmath>

#include "dsp/statistics.h"
#include "server/dataport/dataport.h"
#include "server/shared/ring_layout.h"

namespace qelora::stripchart {
namespace {

constexpr std::int64_t kLongestBlock = server::kRingSizes[0] / 4;
/// Of each row in one `Advance`: a long backlog must not keep the owner of the thread waiting.
constexpr int kMostStepsAtOnce = 10;
/// A sensor that gives a reading more seldom has gaps.
constexpr double kLongestPeriodS = 60;
/// A block that is still refused this long after its end will never come.
constexpr double kLongestRefusalS = 2;

/// The longest step of which one read leaves no sample out.
double StepSeconds(double interval_s, float rate_hz) {
  constexpr double kShortestS = 0.001;
  double step_s = BlockSeconds(interval_s);
  while (step_s * rate_hz > kLongestBlock && step_s > kShortestS) step_s /= 10;
  return step_s;
}

/// The fastest that surely still holds a block of so many samples of the channel.
int DecadeFor(std::int64_t length) {
  int decade = 0;
  while (length / server::kDecadeFactors[decade] > server::kRingSizes[decade] / 4) ++decade;
  return decade;
}

}  // namespace

double BlockSeconds(double interval_s) {
  return interval_s > 10 ? 10 : interval_s >= 1 ? 1 : 0.1;
}

Recorder::Recorder(const RecordingPlan& plan, RowSignals& source, std::optional<double> recorded_s)
    : interval_s_(plan.interval_s), source_(source), samples_(kLongestBlock) {
  for (const RowPlan& row : plan.rows) {
    held_s_ = std::min(held_s_, server::kRingSizes[0] / 2.0 / row.rate_hz);
    PhaseReference& phase = phase_references_.try_emplace(row.rate_hz, plan.reference_hz, row.rate_hz).first->second;
    rows_.push_back({RowMeter(row, phase), row.rate_hz, StepSeconds(interval_s_, row.rate_hz)});
  }
  // A published channel stands at time zero until it has samples, however long the server has been running. Modules
  // that start by GPS stand there too, while the server's time is still below zero.
  const double newest_s = LookAtTimes();
  const double now_s = newest_s > 0 ? newest_s : std::max(source_.ServerTime(), 0.0);
  constexpr double kMostAheadS = 2;
  const bool goes_on = recorded_s && *recorded_s < now_s + kMostAheadS;
  StartAt(goes_on ? std::max(*recorded_s, EarliestStart(now_s)) : std::floor(now_s));
}

void Recorder::StartAt(double time_s) {
  start_s_ = latest_s_ = time_s;
  latest_at_s_ = now_s_ = source_.ServerTime();
  taken_points_ = 0;
  for (Row& row : rows_) {
    row.meter.Clear();
    row.next_block = 1;
    row.next_point = 1;
    row.points.clear();
  }
}

bool Recorder::Advance() {
  const double latest_s = LookAtTimes();
  now_s_ = source_.ServerTime();
  // The newest row may have gone out of service, beside others that are late.
  if (latest_s > latest_s_) {
    latest_s_ = latest_s;
    latest_at_s_ = now_s_;
  }
  bool is_behind = false;
  for (int index = 0; index < std::ssize(rows_); ++index) {
    int steps = 0;
    while (steps < kMostStepsAtOnce && Step(index, latest_s)) ++steps;
    is_behind |= steps == kMostStepsAtOnce;
  }
  return is_behind;
}

std::optional<IntervalPoints> Recorder::TakePoints() {
  if (std::ranges::any_of(rows_, [](const Row& row) { return row.points.empty(); })) return std::nullopt;
  return TakeOldest();
}

std::optional<IntervalPoints> Recorder::TakeRest() {
  // What a program publishes ahead of the present may have ended an interval that is still running.
  if (latest_s_ < RecordedTime() + interval_s_) return std::nullopt;
  if (std::ranges::all_of(rows_, [](const Row& row) { return row.points.empty(); })) return std::nullopt;
  return TakeOldest();
}

IntervalPoints Recorder::TakeOldest() {
  ++taken_points_;
  // The last block of an interval may end a little before it does.
  IntervalPoints points{.values = {}, .age_s = std::max(latest_s_ - RecordedTime() + now_s_ - latest_at_s_, 0.0)};
  points.values.reserve(rows_.size());
  for (Row& row : rows_) {
    points.values.push_back(row.points.empty() ? kGap : row.points.front());
    if (!row.points.empty()) row.points.pop_front();
  }
  return points;
}

std::optional<IntervalPoints> Recorder::TakeLost() {
  const bool has_left = std::ranges::any_of(rows_, [](const Row& row) {
    return !row.newest_s && std::ranges::any_of(row.points, [](float point) { return !std::isnan(point); });
  });
  return has_left || RecordedTime() < EarliestStart(latest_s_) ? TakeRest() : std::nullopt;
}

double Recorder::EarliestStart(double now_s) const {
  return std::min(std::ceil(now_s - held_s_), std::floor(now_s));
}

double Recorder::LookAtTimes() {
  std::optional<double> latest_s;
  for (int index = 0; index < std::ssize(rows_); ++index) {
    rows_[index].newest_s = source_.NewestTime(index);
    latest_s = std::max(latest_s, rows_[index].newest_s);
  }
  // A program may publish ahead of the present.
  return std::min(latest_s.value_or(HUGE_VAL), source_.ServerTime());
}

bool Recorder::Step(int index, double latest_s) {
  Row& row = rows_[index];
  const double longest_lag_s = kLongestLagS + std::min(1.0 / row.rate_hz, kLongestPeriodS) + source_.ClockLoss(index);
  const bool is_excluded = !row.newest_s || *row.newest_s < latest_s - longest_lag_s;
  if ((is_excluded ? latest_s : *row.newest_s) < NextEnd(row)) return false;
  if (is_excluded) {
    row.meter.Clear();
  } else if (!Measure(index)) {
    return false;
  }
  // Each point is due at the block end nearest to its time, so that the points never drift from the axis.
  if (row.next_block++ >= std::llround(static_cast<double>(row.next_point) * interval_s_ / row.step_s)) {
    const float point = row.meter.TakePoint();
    // The others' may have been taken without it.
    if (row.next_point++ > taken_points_) row.points.push_back(point);
  }
  return true;
}

bool Recorder::Measure(int index) {
  using dataport::SampleAtTime;
  // Two periods of half a hertz are looked for where a block has no room for them, or lies between two pulses.
  constexpr double kLongestSearchS = 4.5;
  constexpr int kSearchGrowth = 2;
  Row& row = rows_[index];
  // Readings may come more seldom than the steps.
  const std::int64_t step = std::max<std::int64_t>(SampleAtTime(row.step_s, row.rate_hz), 1);
  const std::int64_t shortest = std::min(2 * step, kLongestBlock);
  const std::int64_t longest = SampleAtTime(kLongestSearchS, row.rate_hz);
  auto read = RowSignals::Read::kDone;
  for (std::int64_t whole = shortest;; whole = std::min(kSearchGrowth * whole, longest)) {
    std::int64_t end = SampleAtTime(NextEnd(row), row.rate_hz);
    const std::int64_t stored = end - SampleAtTime(std::max(source_.OriginTime(index), 0.0), row.rate_hz);
    const int decade = DecadeFor(whole);
    const int factor = server::kDecadeFactors[decade];
    const std::int64_t length = std::min(whole, stored) / factor;
    if (length <= 0) return true;

    std::span<float> samples = std::span(samples_).first(length);
    read = source_.ReadBlock(index, decade, end, samples);
    std::span<const float> block = samples;
    if (read == RowSignals::Read::kHasGap) block = dsp::AfterLastGap(samples);
    const std::int64_t unbroken = factor * std::ssize(block);
    // A module may begin a little later than the others, and all begin anew after a pause. What follows counts when it
    // is most of the block's own step.
    const bool is_enough =
        read == RowSignals::Read::kDone || (read == RowSignals::Read::kHasGap && 2 * unbroken >= step);
    if (!is_enough) break;
    if (whole == shortest ? row.meter.Add(block, end - unbroken) : row.meter.AddLonger(block, factor)) break;
    if (whole < longest) continue;
    // A block that was cut short says nothing.
    if (unbroken + factor > longest) row.meter.AddStandstill();
    break;
  }
  return read != RowSignals::Read::kNotYet || *row.newest_s > NextEnd(row) + kLongestRefusalS;
}

}  // namespace qelora::stripchart
