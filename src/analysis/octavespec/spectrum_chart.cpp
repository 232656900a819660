#include "analysis/octavespec/spectrum_chart.h"

namespace qelora::octavespec {
namespace {

/// Curve 0 is the spectrum; these follow it.
constexpr struct {
  const char* name;
  activex::OleColor color;
} kExtraCurves[] = {{"Макс", 0xFF0000}, {"Мин", 0xFF00FF}, {"Сред", 0x007F7F}, {"Норм", 0x3F3F3F}};

}  // namespace

SpectrumChart::SpectrumChart() {
  SetNarrowspec(1);
  SetNumber(1 + std::ssize(kExtraCurves));
  SetTextXAxis("Гц");
  FormatX("Частота %#7.2fГц");
  PutChnText("Уровень", 0);
  for (const auto& [name, color] : kExtraCurves) {
    SetInd(Ind() + 1);
    SetClrGrf(color);
    PutChnText(name, Ind());
  }
  SetInd(0);
}

void SpectrumChart::SetReadouts(Representation representation, const QString& level_unit) {
  FormatY((representation == Representation::kRms ? "Уровень(СКЗ) %#6.2f" : "Уровень(пик) %#6.2f") + level_unit);
  for (const auto& curve : kExtraCurves) {
    SetInd(Ind() + 1);
    FormatY(curve.name + (" %#7.2f" + level_unit));
  }
  SetInd(0);
}

void SpectrumChart::Show(const Result& result, std::span<const float> norm) {
  const std::span<const float> curves[] = {result.levels, result.held.maximum, result.held.minimum, result.held.average,
                                           norm};
  for (int index = 0; const std::span<const float> curve : curves) ShowCurve(index++, curve);
}

}  // namespace qelora::octavespec
