#include "analysis/crossspec/spectrum_chart.h"

#include <algorithm>

#include "analysis/common/readout_texts.h"

namespace qelora::crossspec {
namespace {

constexpr double kSmallestSpan = 0.01;

}  // namespace

SpectrumChart::SpectrumChart() {
  SetNarrowspec(1);
  SetNumber(1);
  SetInd(0);
  SetUporDelta(kSmallestSpan);
  FormatX("Частота %7.2f Гц");
}

void SpectrumChart::SetFrequencyAxis(int lines, double half_rate_hz, double shown_share) {
  SetSpectrumAxis(lines, {.end_hz = half_rate_hz, .view_span_hz = shown_share * half_rate_hz});
}

void SpectrumChart::SetUnit(const QString& unit) {
  FormatY("Уровень(СКЗ) " + analysis::LinearLevelFormat(unit));
}

void SpectrumChart::FitFirst(std::span<const float> levels) {
  constexpr double kHeadroom = 1.1, kMostZoom = 1e6;
  // The line at 0 Hz is neither integrated nor differentiated.
  const float highest = std::ranges::max(levels.subspan(1));
  if (highest > 0) SetUporDelta(std::min(kSmallestSpan, highest / kMostZoom));
  if (highest > 0 && ShowsUsualLevels()) SetMathdy(kHeadroom * highest);
}

}  // namespace qelora::crossspec
