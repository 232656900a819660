#pragma once

#include <array>
#include <optional>
#include <span>
#include <vector>

#include "generators/common/control/channel_setup.h"
#include "generators/sweepshake/profile.h"
#include "generators/sweepshake/progress.h"

/// The profile and what was measured, as curves over frequency.
namespace qelora::sweepshake {

inline constexpr int kGridPoints = 40'000;
using Curve = std::vector<float>;
/// What a curve holds where nothing is known: the least level that is measured.
inline constexpr float kUnknown = 0.001f;

/// Even steps from a profile's lowest frequency to just short of its highest. A dwell is drawn as 1 Hz wide.
struct FrequencyGrid {
  explicit FrequencyGrid(const Bands& bands);

  double At(int point) const { return first_hz + point * (end_hz - first_hz) / kGridPoints; }
  /// In points, with a fraction and without a bound.
  double PlaceOf(double frequency_hz) const { return (frequency_hz - first_hz) / (end_hz - first_hz) * kGridPoints; }

  double first_hz = 0;
  double end_hz = 0;
  bool is_dwell = false;
};

struct ProfileCurves {
  /// Points that no interval covers keep the values of an empty profile.
  ProfileCurves(const SweepProfile& profile, Quantity unit);

  FrequencyGrid grid;
  Curve level;
  std::array<Curve, kLimitsFromTop.size()> limits;
};

/// The levels and the transfer function of a test. A later pass replaces an earlier one point by point.
class MeasuredCurves {
 public:
  MeasuredCurves(const Bands& bands, std::span<const shaker::CHANNELINFO> rows);

  void Add(const CurvePoint& point);

  const FrequencyGrid& Grid() const { return grid_; }
  /// In g; empty for a row that is not in use.
  std::span<const float> Level(std::size_t row) const;
  /// The same over the level of the control channel, or of the common control row.
  Curve RelativeLevel(std::size_t row) const;
  /// In g/V.
  std::span<const float> Transfer() const { return transfer_; }

 private:
  /// Fills the points of the grid between two places with the line from one cycle to the other.
  void Join(double from_place, const CurvePoint& from, double to_place, const CurvePoint& to);

  FrequencyGrid grid_;
  std::vector<Curve> levels_;
  Curve transfer_;
  std::size_t control_row_ = 0;
  std::optional<CurvePoint> last_;
  double last_step_hz_ = 0;
};

}  // namespace qelora::sweepshake
