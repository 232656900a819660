#include "analysis/octavespec/spectrum_chart.h"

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

void SpectrumChart::SetReadouts(Representation representation, const QString& level_unit) {
  FormatY((representation == Representation::kRms ? "Уровень(СКЗ) %#6.2f" : "Уровень(пик) %#6.2f") + level_unit);
  FormatExtraCurves("%#7.2f" + level_unit);
}

void SpectrumChart::Show(const Result& result, std::span<const float> norm) {
  const std::span<const float> curves[] = {result.levels, result.held.maximum, result.held.minimum, result.held.average,
                                           norm};
  for (int index = 0; const std::span<const float> curve : curves) ShowCurve(index++, curve);
}

}  // namespace qelora::octavespec
