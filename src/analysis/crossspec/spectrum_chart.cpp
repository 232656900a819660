#include "analysis/crossspec/spectrum_chart.h"

#include <algorithm>
#include <utility>

namespace qelora::crossspec {
namespace {

constexpr activex::OleColor kGridColor = 0x00C0C0;
constexpr activex::OleColor kCurveColor = 0x2716AC;
constexpr double kSmallestSpan = 0.01;
constexpr double kLevelHeadroom = 1.2;

}  // namespace

SpectrumChart::SpectrumChart() {
  SetNarrowspec(1);
  SetNumber(1);
  SetInd(0);
  SetUporDelta(kSmallestSpan);
  SetTypeLine(static_cast<int>(glchart::LineType::kSteps));
  SetTypeGrf(static_cast<int>(glchart::FillBase::kBottom));
  SetTypeFill(1);
  SetClrFon(activex::kButtonFace);
  SetClrGrd(kGridColor);
  SetClrGrf(kCurveColor);
  FormatX("Частота %7.2f Гц");
}

void SpectrumChart::SetFrequencyAxis(int lines, double half_rate_hz, double shown_share) {
  if (Size() != lines) SetSize(lines);
  if (std::exchange(half_rate_hz_, half_rate_hz) != half_rate_hz) {
    SetXfirst(0);
    SetXend(half_rate_hz);
    SetMathlx(0);
    SetMathdx(shown_share * half_rate_hz);
  }
  SetPx(std::clamp(Px(), 0, lines - 1));
}

void SpectrumChart::SetLevelAxis(double max_level) {
  if (std::exchange(max_level_, max_level) == max_level) return;
  SetUporNis(0);
  SetUporVerh(kLevelHeadroom * max_level);
  SetMathly(0);
  SetMathdy(max_level);
}

void SpectrumChart::SetUnit(const QString& unit) {
  FormatY("Уровень(СКЗ) %.4g " + unit);
}

}  // namespace qelora::crossspec
