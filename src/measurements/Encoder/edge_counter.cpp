#include "measurements/Encoder/edge_counter.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

namespace qelora::encoder {

using dsp::Edge;

Reading EdgeCounter::Count(const Signals& block) {
  const dsp::Extremes<float> levels = LevelsOf(block);
  if (!block.continues) {
    previous_edge_.reset();
    b_levels_ = {};
  }
  phase_a_.Begin(block, levels, parameters_, block.continues);
  if (parameters_.use_mark) mark_.Begin(block, levels, block.continues);
  positions_.resize(block.a.size());
  speeds_.resize(block.a.size());

  if (parameters_.use_b && parameters_.auto_threshold) b_levels_.Take(block.b, block.a, levels);
  const double b_centre = dsp::Thresholds::ForSwing(b_levels_.AreKnown() ? b_levels_.levels() : levels).Centre();
  const Edges edges = Scan(block, b_centre);
  std::fill(positions_.begin() + edges.last, positions_.end(), static_cast<float>(Position()));
  const std::ptrdiff_t size = std::ssize(block.a);
  const std::ptrdiff_t held_until = previous_edge_ ? *previous_edge_ + 2 * interval_ : 0;
  const std::ptrdiff_t held = edges.count > 0 ? size : std::clamp<std::ptrdiff_t>(held_until, 0, size);
  std::fill(speeds_.begin() + edges.last, speeds_.begin() + held, speed_);
  std::fill(speeds_.begin() + held, speeds_.end(), 0.0f);
  if (previous_edge_) *previous_edge_ -= size;
  return {.position = Position(), .speed = MeanSpeed(edges, block.rate_hz), .levels = phase_a_.levels()};
}

dsp::Extremes<float> EdgeCounter::LevelsOf(const Signals& block) {
  const float before = std::exchange(last_sample_, block.a.back());
  if (!parameters_.auto_threshold) return StoredLevels(parameters_);
  const dsp::Extremes<float> levels = dsp::MinMax(block.a);
  // An edge can lie between two blocks.
  return block.continues ? dsp::Extremes<float>{std::min(levels.min, before), std::max(levels.max, before)} : levels;
}

EdgeCounter::Edges EdgeCounter::Scan(const Signals& block, double b_centre) {
  Edges edges;
  for (std::ptrdiff_t i = 0; i < std::ssize(block.a); ++i) {
    if (parameters_.use_mark && mark_.Take(block.mark[i])) Reset();
    const Edge edge = phase_a_.Take(block.a[i]);
    if (edge == Edge::kNone || (edge == Edge::kFalling && !parameters_.use_b)) continue;

    bool forward = true;
    if (parameters_.use_b) {
      const double b = block.b[i] - b_centre;
      const bool b_leads = edge == Edge::kRising ? b > 0 : b < 0;
      forward = parameters_.invert ? !b_leads : b_leads;
    }
    CountEdge(i, forward ? MarksPerEdge() : -MarksPerEdge(), block.rate_hz, edges);
  }
  return edges;
}

void EdgeCounter::CountEdge(std::ptrdiff_t sample, double marks, double rate_hz, Edges& edges) {
  const double start = Position();
  double per_sample = 0;
  interval_ = 0;
  speed_ = std::numeric_limits<float>::quiet_NaN();
  if (previous_edge_) {
    interval_ = sample - *previous_edge_;
    per_sample = marks / parameters_.resolution / static_cast<double>(interval_);
    speed_ = static_cast<float>(per_sample * rate_hz);
  }
  for (std::ptrdiff_t i = edges.last; i < sample; ++i) {
    positions_[i] = static_cast<float>(start + per_sample * (i - edges.last));
    speeds_[i] = speed_;
  }
  marks_ += marks;
  if (++edges.count == 1) edges.first = sample;
  edges.last = sample;
  previous_edge_ = sample;
}

double EdgeCounter::MeanSpeed(const Edges& edges, double rate_hz) const {
  // One edge after a gap ends no interval.
  if (edges.count < 2) return std::isnan(speeds_.back()) ? 0 : std::abs(speeds_.back());
  const double samples = edges.last - edges.first;
  return (edges.count - 1) * MarksPerEdge() * rate_hz / (samples * parameters_.resolution);
}

}  // namespace qelora::encoder
