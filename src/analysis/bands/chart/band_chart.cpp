#include "analysis/bands/chart/band_chart.h"

#include <cmath>
#include <utility>

namespace qelora::analysis {
namespace {

constexpr activex::OleColor kGridColor = 0x00C0C0;
constexpr activex::OleColor kBarColor = 0x2716AC;
constexpr double kLinearHeadroom = 1.2;

}  // namespace

BandLevelRange BandLevelRange::Of(const frame::ChannelInfo& channel, YScale y_scale) {
  constexpr double kUsualFullScale = 100'000;
  constexpr double kBelowSmallestStepDb = 20;
  const double full_scale = channel.max_level > 0 ? channel.max_level : kUsualFullScale;
  if (y_scale == YScale::kLinear) return {y_scale, 0, full_scale};

  const double reference = channel.reference > 0 ? channel.reference : 1;
  const double smallest_step = channel.min_level > 0 ? channel.min_level : 1;
  return {y_scale, 20 * std::log10(smallest_step / reference) - kBelowSmallestStepDb,
          20 * std::log10(full_scale / reference)};
}

BandChart::BandChart() {
  SetClrFon(activex::kButtonFace);
  SetClrGrd(kGridColor);
  SetClrGrf(kBarColor);
  SetTypeFill(1);
  SetTypeGrf(static_cast<int>(glchart::FillBase::kBottom));
  SetTypeLine(static_cast<int>(glchart::LineType::kSteps));
  SetAltCoords(static_cast<int>(glchart::XMode::kExplicit));
}

void BandChart::SetBands(const std::vector<float>& coordinates_hz, double rate_hz) {
  if (coordinates_hz == coordinates_hz_ && rate_hz == rate_hz_) return;
  coordinates_hz_ = coordinates_hz;
  rate_hz_ = rate_hz;
  SetSize(static_cast<int>(coordinates_hz.size()) - 1);
  AltC(coordinates_hz);
  ViewBands();
}

void BandChart::SetLevels(const BandLevelRange& range, Integration integration) {
  SetMakeUpor(integration == Integration::kNone);
  if (std::exchange(levels_, range) != range) ViewLevels();
}

void BandChart::Restore(const glchart::GraphBlock& stored) {
  if (stored.BlockSize != glchart::kGraphBlockSize) return;
  glchart::GraphBlock present;
  OutWindPtr(stored);
  InWindPtr(present);  // The stored block takes effect here, and so not over what follows.
  if (stored.Xend != present.Xend || stored.PointCount != present.PointCount) ViewBands();
  if (stored.TypeYData != present.TypeYData || stored.UporVerh != present.UporVerh) ViewLevels();
}

void BandChart::ViewBands() {
  // The bands share the axis evenly, so its first fifth is the slowest decade: below 1 Hz at the usual rates.
  constexpr double kLowestRateShownWholeHz = 100'000;
  const double end = rate_hz_ / 2;
  SetXfirst(0);
  SetXend(end);
  SetMathdx(0);  // A wide window could not move to the right.
  SetMathlx(rate_hz_ < kLowestRateShownWholeHz ? end / kDecades : 0);
  SetMathdx(end);
}

void BandChart::ViewLevels() {
  const bool in_decibels = levels_.y_scale == YScale::kDecibel;
  SetTypeYData(in_decibels);
  // Each limit is kept on its side of the other, so the first may need a second try.
  SetUporNis(levels_.bottom);
  SetUporVerh(in_decibels ? levels_.top : kLinearHeadroom * levels_.top);
  SetUporNis(levels_.bottom);
  SetMathly(levels_.bottom);
  SetMathdy(levels_.top - levels_.bottom);
}

}  // namespace qelora::analysis
