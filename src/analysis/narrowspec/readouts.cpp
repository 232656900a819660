#include "analysis/narrowspec/readouts.h"

#include <algorithm>

#include "analysis/common/readout_texts.h"
#include "dsp/statistics.h"

namespace qelora::narrowspec {
namespace {

struct RepresentationTexts {
  const char* tag;
  const char* unit_suffix;
};

const RepresentationTexts& TextsOf(const Measurement& measurement) {
  static constexpr RepresentationTexts kTexts[] = {
      {"(СП) ", "/Гц^1/2"}, {"(СПМ) ", "^2/Гц"}, {"(СКЗ) ", ""}, {"(пик) ", ""}};
  return kTexts[static_cast<int>(measurement.spectrum.representation)];
}

}  // namespace

QString LinearUnit(const Measurement& measurement) {
  return measurement.unit.text + TextsOf(measurement).unit_suffix;
}

QString DecibelUnit(const Measurement& measurement) {
  constexpr int kFewestDecimals = 3;
  return analysis::DecibelUnitText(measurement.unit, kFewestDecimals);
}

QString LevelUnit(const Measurement& measurement) {
  return measurement.InDecibels() ? DecibelUnit(measurement) : LinearUnit(measurement);
}

QString FrequencyFormat(double line_step_hz) {
  // A step above the n-th of these needs n decimals.
  constexpr double kStepsHz[] = {100, 1, 0.1, 0.01, 0.001, 0.0001};
  const auto decimals = std::ranges::count_if(kStepsHz, [&](double step_hz) { return line_step_hz <= step_hz; });
  return QString("Частота %8.") + QString::number(decimals) + "f Гц";
}

QString LevelFormat(const Measurement& measurement, float max_level) {
  const char* number = measurement.InDecibels() ? "%6.2f" : max_level < 1 ? "%4.3g" : "%6.6f";
  return QString(TextsOf(measurement).tag) + number + LevelUnit(measurement);
}

PeakTexts DescribePeak(const Measurement& measurement, std::span<const float> levels) {
  const dsp::Extremum peak = dsp::Maximum(levels);
  return {.frequency = analysis::PeakFrequencyText(peak.index * measurement.spectrum.LineStepHz()),
          .level = analysis::PeakLevelText(peak.value, measurement.InDecibels(), LinearUnit(measurement))};
}

}  // namespace qelora::narrowspec
