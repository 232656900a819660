#include "analysis/narrowspec/spectrum_chart.h"

#include <cmath>

#include "analysis/narrowspec/readouts.h"

namespace qelora::narrowspec {
namespace {

using analysis::LevelAxis;

constexpr analysis::ExtraCurve kNormCurve{"Норм", 0xAC2323};
constexpr double kSmallestSpan = 0.01;

double PositiveOr(float level, double otherwise) {
  return level > 0 ? level : otherwise;
}

/// The levels that the channel can have, on the scale of the curves.
LevelAxis LevelsOf(const Measurement& measurement, const frame::ChannelInfo& channel) {
  const double max_level = PositiveOr(channel.max_level, 1);
  if (!measurement.InDecibels()) return LevelAxis::Linear(max_level);

  constexpr double kUsualResolution = 1e-5;
  const auto decibels = [&](double level) {
    return 20 * std::log10(level / PositiveOr(measurement.unit.reference, 1));
  };
  return LevelAxis::Decibels(decibels(PositiveOr(channel.min_level, max_level * kUsualResolution)),
                             decibels(max_level));
}

}  // namespace

SpectrumChart::SpectrumChart() {
  SetNarrowspec(1);
  SetShowScalePropPage(1);
  SetMakeUpor(0);
  SetUporDelta(kSmallestSpan);
  SetTextXAxis("Гц");
  SetExtraCurves({analysis::kMaximumCurve, analysis::kAverageCurve, kNormCurve});
}

void SpectrumChart::Describe(const Measurement& measurement, const frame::ChannelInfo& channel) {
  const SpectrumPlan& plan = measurement.spectrum;
  SetReference(measurement.unit.reference);
  SetSpectrumAxis(plan.Lines(), {.end_hz = plan.rate_hz / 2, .view_span_hz = analysis::kUsableBand * plan.rate_hz});
  SetLevelAxis(LevelsOf(measurement, channel));

  FormatX(FrequencyFormat(plan.LineStepHz()));
  SetTextYAxis(LinearUnit(measurement));
  const QString level_format = LevelFormat(measurement, channel.max_level);
  FormatY("уровень" + level_format);
  FormatExtraCurves(level_format);
}

void SpectrumChart::Show(const Snapshot& snapshot) {
  ShowCurve(kSpectrum, snapshot.levels);
  ShowCurve(kMaximum, snapshot.held.maximum);
  ShowCurve(kAverage, snapshot.held.average);
}

}  // namespace qelora::narrowspec
