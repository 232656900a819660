#include "analysis/octavespec/spectrum_chart.h"

#include "analysis/common/readout_texts.h"

namespace qelora::octavespec {
namespace {

constexpr analysis::ExtraCurve kNormCurve{"Норм", 0x3F3F3F};

}  // namespace

SpectrumChart::SpectrumChart() {
  SetNarrowspec(1);
  SetExtraCurves({analysis::kMaximumCurve, analysis::kMinimumCurve, analysis::kAverageCurve, kNormCurve});
  SetTextXAxis("Гц");
  FormatX("Частота %#7.2fГц");
  PutChnText("Уровень", 0);
}

void SpectrumChart::SetReadouts(Representation representation, bool decibels, const QString& level_unit) {
  const char* format = representation == Representation::kRms ? "Уровень(СКЗ) %#6.2f" : "Уровень(пик) %#6.2f";
  FormatY(analysis::LevelReadout(format, decibels, level_unit));
  FormatExtraCurves(analysis::LevelReadout("%#7.2f", decibels, level_unit));
}

void SpectrumChart::Show(const Result& result, std::span<const float> norm) {
  const std::span<const float> curves[] = {result.levels, result.held.maximum, result.held.minimum, result.held.average,
                                           norm};
  for (int index = 0; const std::span<const float> curve : curves) ShowCurve(index++, curve);
}

}  // namespace qelora::octavespec
