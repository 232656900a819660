#include "generators/sweepshake/frequency_curves.h"

#include <algorithm>
#include <cmath>
#include <functional>

#include "generators/common/control/motion.h"
#include "generators/sweepshake/schedule.h"

namespace qelora::sweepshake {
namespace {

constexpr double kDwellSpanHz = 1;

float InUnit(double acceleration_g, double frequency_hz, Quantity unit) {
  if (unit == Quantity::kAcceleration) return static_cast<float>(acceleration_g);
  if (frequency_hz == 0) return -1;
  const auto convert = unit == Quantity::kVelocity ? shaker::SineVelocityMS : shaker::SineDisplacementMm;
  return static_cast<float>(convert(acceleration_g, frequency_hz));
}

/// The first point of the grid that lies between two places, and the one after the last.
std::pair<int, int> PointsBetween(double one, double other) {
  constexpr double kRounding = 1e-6;
  const auto clamped = [](double place) { return static_cast<int>(std::clamp<double>(place, 0, kGridPoints)); };
  return {clamped(std::ceil(std::min(one, other) - kRounding)),
          clamped(std::floor(std::max(one, other) + kRounding) + 1)};
}

}  // namespace

FrequencyGrid::FrequencyGrid(const Bands& bands) {
  const FrequencyRange range(bands);
  first_hz = range.lowest_hz;
  end_hz = range.highest_hz;
  is_dwell = end_hz == first_hz;
  if (is_dwell) end_hz += std::max(kDwellSpanHz, std::abs(first_hz) * 1e-6);
}

ProfileCurves::ProfileCurves(const SweepProfile& profile, Quantity unit) : grid(profile.bands), level(kGridPoints) {
  limits.fill(Curve(kGridPoints, kUnknown));
  for (std::size_t band = 1; band < profile.bands.size(); ++band) {
    const SweepSegment segment = SegmentTo(profile, band);
    const double first_hz = segment.from.frequency_hz;
    const bool is_held = segment.level_law == LevelLaw::kHeld;
    const auto [begin, end] =
        PointsBetween(grid.PlaceOf(first_hz), grid.PlaceOf(is_held ? first_hz + 1 : segment.to.frequency_hz));
    for (int point = begin; point < end; ++point) {
      const double hz = grid.At(point);
      const Target target = segment.AtFrequency(hz);
      level[point] = InUnit(target.level_g, hz, unit);
      if (is_held) continue;
      for (std::size_t i = 0; i < limits.size(); ++i) {
        const double factor = FactorOfDecibels(target.limits.*kLimitsFromTop[i]);
        limits[i][point] = InUnit(factor * target.level_g, hz, unit);
      }
    }
  }
  if (!grid.is_dwell) return;
  std::ranges::fill(level, level.front());
  for (Curve& limit : limits) std::ranges::fill(limit, limit.front());
}

MeasuredCurves::MeasuredCurves(const Bands& bands, std::span<const shaker::CHANNELINFO> rows)
    : grid_(bands), transfer_(kGridPoints, kUnknown) {
  for (const shaker::CHANNELINFO& row : rows) {
    if (row.role >= shaker::Role::kControl) control_row_ = levels_.size();
    levels_.emplace_back(row.IsUsed() ? kGridPoints : 0, kUnknown);
  }
}

void MeasuredCurves::Add(const CurvePoint& point) {
  if (grid_.is_dwell) return Join(0, point, kGridPoints, point);
  const CurvePoint& last = last_ ? *last_ : point;
  const double last_place = grid_.PlaceOf(last.frequency_hz);
  const double place = grid_.PlaceOf(point.frequency_hz);
  const double step_hz = point.frequency_hz - last.frequency_hz;
  // The last cycle before the sweep turns falls a little short of the band's end.
  const double reach = 2 * std::abs(place - last_place);
  if (step_hz * last_step_hz_ <= 0) Join(last_place, last, last_place - std::copysign(reach, step_hz), last);
  Join(last_place, last, place, point);
  last_step_hz_ = step_hz;
  last_ = point;
}

std::span<const float> MeasuredCurves::Level(std::size_t row) const {
  return row < levels_.size() ? levels_[row] : std::span<const float>();
}

Curve MeasuredCurves::RelativeLevel(std::size_t row) const {
  const std::span<const float> control = Level(control_row_);
  Curve relative(std::min(Level(row).size(), control.size()));
  std::ranges::transform(Level(row), control, relative.begin(),
                         [](float level, float one) { return one == kUnknown ? kUnknown : level / one; });
  return relative;
}

void MeasuredCurves::Join(double from_place, const CurvePoint& from, double to_place, const CurvePoint& to) {
  const auto [begin, end] = PointsBetween(from_place, to_place);
  for (int point = begin; point < end; ++point) {
    const float share = to_place == from_place ? 1 : static_cast<float>((point - from_place) / (to_place - from_place));
    transfer_[point] = std::lerp(from.transfer_g_v, to.transfer_g_v, share);
    if (from.levels_g.empty()) continue;
    // A pass ends a little before the point with which the way back begins.
    const std::vector<float>& to_g = to.levels_g.empty() ? from.levels_g : to.levels_g;
    for (std::size_t row = 0; row < levels_.size(); ++row) {
      if (!levels_[row].empty()) levels_[row][point] = std::lerp(from.levels_g[row], to_g[row], share);
    }
  }
}

}  // namespace qelora::sweepshake
