#include "graphs/torsionscope/mark_counter.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

namespace qelora::torsionscope {
namespace {

constexpr double kTurn = 2 * std::numbers::pi;
constexpr double kLongestWaitS = 0.4;
/// An interval whose phases would need more samples than this is not counted.
constexpr std::int64_t kLongestWindow = 250'000;

}  // namespace

encoder::Reading MarkCounter::Count(const encoder::Signals& block) {
  const bool is_first = block.start != End() || block.rate_hz != rate_hz_;
  if (is_first) Restart(block.start);
  rate_hz_ = block.rate_hz;
  const std::span<const float> b = parameters_.use_b ? block.b : block.a;
  a_.insert(a_.end(), block.a.begin(), block.a.end());
  b_.insert(b_.end(), b.begin(), b.end());
  positions_.clear();
  speeds_.clear();

  const dsp::Extremes<float> levels = Levels();
  FindEdges(block, levels, is_first);
  const Sample first_edge = edges_.empty() ? 0 : edges_.front();
  if (is_first) HoldUntil(first_edge - 1, std::numeric_limits<float>::quiet_NaN());
  int intervals = 0;
  for (ObeyZeroMarks(); CountInterval(); ObeyZeroMarks()) ++intervals;
  const Sample moves_until = edges_.empty() ? settled_ : edges_.back() + 2 * interval_;
  double speed = 0;
  if (intervals > 0) {
    speed = intervals * rate_hz_ / (edges_.front() - first_edge) / parameters_.resolution;
  } else if (moves_until >= End()) {
    speed = rate_hz_ / interval_ / parameters_.resolution;
  }

  // What lies before the first edge belongs to no interval; the next edge can be the next block's first sample.
  HoldUntil((edges_.empty() ? End() : edges_.front()) - 1);
  if (IsLong(End() - settled_)) {
    HoldUntil(std::min(moves_until, End()), speed_);
    HoldUntil(End());
  }
  Forget();
  return {.position = Position(), .speed = speed, .levels = phase_a_.levels(), .pending = End() - settled_};
}

bool MarkCounter::IsLong(Sample length) const {
  return length > kLongestWaitS * rate_hz_;
}

void MarkCounter::Restart(Sample start) {
  a_.clear();
  b_.clear();
  edges_.clear();
  zero_marks_.clear();
  crossing_.reset();
  interval_ = 0;
  history_.clear();
  start_ = settled_ = start;
}

dsp::Extremes<float> MarkCounter::Levels() {
  constexpr std::size_t kBlocksInSecond = 10;
  if (!parameters_.auto_threshold) return encoder::StoredLevels(parameters_);
  if (history_.size() == kBlocksInSecond) history_.pop_front();
  history_.push_back(dsp::MinMax(std::span<const float>(a_).subspan(settled_ - start_)));
  dsp::Extremes<float> levels = history_.back();
  for (const auto& [min, max] : history_) levels = {std::min(levels.min, min), std::max(levels.max, max)};
  return levels;
}

void MarkCounter::FindEdges(const encoder::Signals& block, const dsp::Extremes<float>& levels, bool is_first) {
  phase_a_.Begin(block, levels, parameters_, !is_first);
  for (Sample i = 0; i < std::ssize(block.a); ++i) {
    if (phase_a_.Take(block.a[i]) == dsp::Edge::kRising) edges_.push_back(block.start + i);
  }
  if (!parameters_.use_mark) return;

  mark_.Begin(block, levels, block.continues && !is_first);
  // Only the first zero mark of a block counts.
  for (Sample i = 0, found = 0; i < std::ssize(block.mark); ++i) {
    if (mark_.Take(block.mark[i]) && ++found == 1) zero_marks_.push_back(block.start + i);
  }
}

void MarkCounter::ObeyZeroMarks() {
  // The interval in which a zero mark lies begins at 0.
  while (!zero_marks_.empty() && (edges_.size() < 2 || zero_marks_.front() <= edges_[1])) {
    zero_marks_.pop_front();
    Reset();
  }
}

bool MarkCounter::CountInterval() {
  if (edges_.size() < 2) return false;
  const Sample from = edges_[0];
  const Sample to = edges_[1];
  const Sample length = to - from;
  // A standstill has no fundamental, and the marks after it must not wait for as long again: it takes their direction.
  const bool is_standstill = IsLong(length) && edges_.size() > 2 && 2 * (edges_[2] - to) < length;
  const std::optional<Fundamentals> phases = Project(is_standstill ? 1 : 0);
  if (!phases) return false;

  const double period = RefinePeriod(from, to, phases->a.Phase());
  const int direction = Direction(*phases, period);
  interval_ = length;
  speed_ = static_cast<float>(direction * rate_hz_ / period / parameters_.resolution);
  // An interval begins at the last sample before its edge.
  HoldUntil(from - 1);
  for (; settled_ < to - 1; ++settled_) {
    const double share = static_cast<double>(settled_ - (from - 1)) / length;
    positions_.push_back(static_cast<float>((count_ + direction * share) / parameters_.resolution));
    speeds_.push_back(speed_);
  }
  count_ += direction;
  edges_.pop_front();
  return true;
}

std::optional<MarkCounter::Fundamentals> MarkCounter::Project(std::size_t edge) {
  const Sample length = edges_[edge + 1] - edges_[edge];
  const Sample window = 2 * length + 1;
  if (edges_[edge] + window > End()) return std::nullopt;
  detector_.Tune(1.0 / length, window);
  const auto detect = [&](std::span<const float> signal) {
    signal = signal.subspan(edges_[edge] - start_, window);
    dsp::Component fundamental = detector_.Detect(signal);
    // The first and the last sample share one place in the period, so each counts half: a constant then cancels out.
    fundamental.cosine -= (double{signal.front()} + signal.back()) / 2 / static_cast<double>(window);
    return fundamental;
  };
  return Fundamentals{detect(a_), parameters_.use_b ? detect(b_) : dsp::Component()};
}

double MarkCounter::RefinePeriod(Sample from, Sample to, double phase) {
  // The phase is that of the window's middle, which is the edge `to`.
  const auto length = static_cast<double>(to - from);
  const double turns = phase / kTurn;
  const double refined = crossing_ ? to - length * turns - *crossing_ : length;
  // After a jump in speed the two phases do not belong to neighbouring periods of one tone.
  const double period = refined > length / 2 ? refined : length;
  crossing_ = IsLong(to - from) ? std::nullopt : std::optional(to - period * turns);
  return period;
}

int MarkCounter::Direction(const Fundamentals& phases, double period) const {
  constexpr double kWeakestB = 0.25;
  if (!parameters_.use_b) return 1;
  if (phases.b.Amplitude() < kWeakestB * phases.a.Amplitude()) return 0;
  const double lag_degrees = phases.b.LagBehind(phases.a) * 360 / kTurn;
  const double tolerance_degrees = std::clamp(period / 2, 0.5, 20.0);
  if (!(std::abs(std::abs(lag_degrees) - 90) < 90 - tolerance_degrees)) return 0;
  return (lag_degrees > 0) != (parameters_.invert != 0) ? 1 : -1;
}

void MarkCounter::HoldUntil(Sample end, float speed) {
  if (end <= settled_) return;
  positions_.insert(positions_.end(), end - settled_, static_cast<float>(Position()));
  speeds_.insert(speeds_.end(), end - settled_, speed);
  settled_ = end;
}

void MarkCounter::Forget() {
  while (!edges_.empty() && End() - edges_.front() > kLongestWindow) {
    edges_.pop_front();
    crossing_.reset();
  }
  const Sample unused = std::min(settled_, edges_.empty() ? End() : edges_.front()) - start_;
  a_.erase(a_.begin(), a_.begin() + unused);
  b_.erase(b_.begin(), b_.begin() + unused);
  start_ += unused;
}

}  // namespace qelora::torsionscope
