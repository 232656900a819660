#include "generators/sweepshake/schedule.h"

#include <algorithm>
#include <cmath>

namespace qelora::sweepshake {
namespace {

/// Of each part of the way back.
constexpr double kShortestReturnS = 10;
constexpr double kReturnSecondsPerDecade = 10;
/// Of the lower one of a pass's first and last level. So quick a sweep carries the level far up a resonance before the
/// drive is corrected: some four times at a Q of 30.
constexpr double kReturnLevel = 0.25;

/// Linear where no exponential joins the two.
double Exponential(double from, double to, double share) {
  return from * to > 0 ? from * std::pow(to / from, share) : std::lerp(from, to, share);
}

std::optional<Quantity> ConstantQuantity(const SweepProfileBand& first, const SweepProfileBand& last) {
  constexpr Quantity kMillimetres = Quantity::kDisplacement;
  constexpr double kRounding = 1e-4;  // A file keeps six digits.
  if (last.level_law == LevelLaw::kConstant) return first.given;
  // Between two equal displacements a straight line in g would make up to twice as many mm.
  if (last.level_law != LevelLaw::kLinear || first.given != kMillimetres || last.given != kMillimetres) return {};
  const double kept_g = ConstantQuantityLevel(kMillimetres, first.amplitude_g, first.frequency_hz, last.frequency_hz);
  return std::abs(kept_g / last.amplitude_g - 1) < kRounding ? std::optional(kMillimetres) : std::nullopt;
}

std::vector<SweepSegment> Backwards(std::vector<SweepSegment> segments) {
  std::ranges::reverse(segments);
  for (SweepSegment& segment : segments) std::swap(segment.from, segment.to);
  return segments;
}

}  // namespace

Target SweepSegment::At(double share) const {
  Target target = from;
  if (frequency_law == FrequencyLaw::kLinear)
    target.frequency_hz = std::lerp(from.frequency_hz, to.frequency_hz, share);
  if (frequency_law == FrequencyLaw::kLogarithmic) {
    target.frequency_hz = Exponential(from.frequency_hz, to.frequency_hz, share);
  }
  if (constant) {
    target.level_g = ConstantQuantityLevel(*constant, from.level_g, from.frequency_hz, target.frequency_hz);
  } else if (level_law == LevelLaw::kLinear) {
    target.level_g = std::lerp(from.level_g, to.level_g, share);
  } else if (level_law == LevelLaw::kExponential) {
    target.level_g = Exponential(from.level_g, to.level_g, share);
  }
  if (level_law == LevelLaw::kLinear || level_law == LevelLaw::kExponential) {
    // They are in dB, so this is a straight line beside a level that is one on logarithmic axes.
    for (const auto limit : kLimitsFromTop) {
      target.limits.*limit = std::lerp(from.limits.*limit, to.limits.*limit, share);
    }
  }
  return target;
}

Target SweepSegment::AtFrequency(double hz) const {
  const double first_hz = from.frequency_hz;
  const double last_hz = to.frequency_hz;
  if (first_hz == last_hz) return At(0);
  const bool is_exponential = frequency_law == FrequencyLaw::kLogarithmic && first_hz * last_hz > 0;
  return At(is_exponential ? std::log(hz / first_hz) / std::log(last_hz / first_hz)
                           : (hz - first_hz) / (last_hz - first_hz));
}

SweepSegment SegmentTo(const SweepProfile& profile, std::size_t band) {
  const auto target_of = [&](const SweepProfileBand& point) {
    return Target{point.frequency_hz, point.amplitude_g * profile.level_percent / 100, point.limits};
  };
  const SweepProfileBand& first = profile.bands[band - 1];
  const SweepProfileBand& last = profile.bands[band];
  return {target_of(first), target_of(last),    last.duration_s,
          last.level_law,   last.frequency_law, ConstantQuantity(first, last)};
}

Schedule::Schedule(const SweepProfile& profile) : passes_(std::max(profile.passes, 1)) {
  for (std::size_t band = 1; band < profile.bands.size(); ++band) segments_.push_back(SegmentTo(profile, band));
  if (segments_.empty()) return;

  if (profile.direction == Direction::kThereAndBack) {
    std::ranges::copy(Backwards(segments_), std::back_inserter(segments_));
    one_way_s_ = PassDuration();
    total_s_ = passes_ * one_way_s_;
    return;
  }
  if (profile.direction == Direction::kReverse) segments_ = Backwards(segments_);
  one_way_s_ = PassDuration();
  AddReturn();
  total_s_ = (passes_ - 1) * PassDuration() + one_way_s_;
}

int Schedule::PassAt(double elapsed_s) const {
  return static_cast<int>(std::clamp<double>(elapsed_s / PassDuration(), 0, passes_ - 1));
}

Target Schedule::At(double elapsed_s) const {
  double position_s = std::min(elapsed_s, total_s_) - PassAt(elapsed_s) * PassDuration();
  for (const SweepSegment& segment : segments_) {
    if (position_s <= segment.duration_s) return segment.At(position_s / segment.duration_s);
    position_s -= segment.duration_s;
  }
  return segments_.back().At(1);
}

bool Schedule::IsWayBack(double elapsed_s) const {
  constexpr double kRoundingS = 1e-6;
  return elapsed_s - PassAt(elapsed_s) * PassDuration() > one_way_s_ + kRoundingS;
}

double Schedule::PassDuration() const {
  double sum_s = 0;
  for (const SweepSegment& segment : segments_) sum_s += segment.duration_s;
  return sum_s;
}

/// The level falls, the frequency goes back, and the level rises again.
void Schedule::AddReturn() {
  const Target start = segments_.front().from;
  const Target end = segments_.back().to;
  const double level_g = kReturnLevel * std::min(start.level_g, end.level_g);
  const auto add_part = [&](const Target& from, const Target& to, double ratio) {
    segments_.push_back({from, to, std::max(kShortestReturnS, kReturnSecondsPerDecade * std::abs(std::log10(ratio)))});
  };
  const Target low_end{end.frequency_hz, level_g};
  const Target low_start{start.frequency_hz, level_g};
  add_part(end, low_end, end.level_g / level_g);
  add_part(low_end, low_start, end.frequency_hz / start.frequency_hz);
  add_part(low_start, start, start.level_g / level_g);
}

}  // namespace qelora::sweepshake
