#include "analysis/modalscope/figures.h"

#include <cmath>

#include "analysis/modalscope/units.h"
#include "frame/value_format.h"
#include "platform/numbers.h"

namespace qelora::modalscope {
namespace {

constexpr double kGravity = 9.81;
constexpr char kMilliseconds[] = "мс";

/// The table has room for four digits of a small value, which its usual decimals would lose.
QString LevelFormat(double value, const char* usual) {
  return std::abs(value) < 0.1 ? "%.4g" : usual;
}

Figure Formatted(double value, const QString& format, const QString& unit) {
  // A dead channel has neither a signal-to-noise ratio nor a ratio to the other one.
  if (!std::isfinite(value)) return {value, "No Data", unit};
  return {value, platform::FormatNumber(format, value) + ' ' + unit, unit};
}

}  // namespace

Figures FiguresOf(const Shock& shock, const Sizes& sizes, const Pair<QString>& units) {
  const auto time_format = [&](double step) {
    return frame::DigitsFor(sizes.CaptureSeconds(), step, frame::kChartDigits).Conversion();
  };
  const QString width_format = time_format(1 / sizes.rate_hz);

  Figures figures;
  for (const Side side : kSides) {
    const PulseParameters& pulse = shock.pulses[side];
    const QString& unit = units[side];
    const auto set = [&](Row row, double value, const QString& format, const QString& row_unit) {
      figures[row][side] = Formatted(value, format, row_unit);
    };
    const auto set_level = [&](Row row, double value, const char* usual, const QString& row_unit) {
      set(row, value, LevelFormat(value, usual), row_unit);
    };
    figures[kAmplitude][side] = {pulse.amplitude, frame::FormatByMagnitude(pulse.amplitude, {1, 2, 7}) + ' ' + unit,
                                 unit};
    set_level(kDip, pulse.dip, "%.3f", unit);
    set(kWidth50, pulse.width50_ms, width_format, kMilliseconds);
    set(kWidth10, pulse.width10_ms, width_format, kMilliseconds);
    set(kWidth0, pulse.width0_ms, "%.3f", kMilliseconds);
    set(kRise, pulse.rise_ms, "%.2f", kMilliseconds);
    set(kFall, pulse.fall_ms, "%.2f", kMilliseconds);
    set_level(kNoiseLevel, shock.has_absolute_threshold ? pulse.noise : shock.noise[side].deviation, "%5.3f", unit);
    set_level(kThreshold, shock.noise[side].threshold, "%5.3f", unit);

    const bool is_in_g = unit == "g";
    const QString integral_unit = MultiplyUnit(unit, kSeconds);
    set_level(kIntegral, pulse.integral * (is_in_g ? kGravity : 1), "%5.4f", integral_unit);
    set_level(kDoubleIntegral, pulse.double_integral * (is_in_g ? kGravity * 1e6 : 1), "%5.4f",
              is_in_g ? "мкм" : MultiplyUnit(integral_unit, kSeconds));
    figures[kFs][side] = {pulse.fs, platform::FormatNumber(LevelFormat(pulse.fs, "%.4f"), pulse.fs)};
    set(kTriggerTime, shock.trigger_s[side], width_format, kSeconds);
    set(kSignalToNoise, 20 * std::log10(pulse.amplitude / pulse.noise), "%5.2f", "дБ");
  }
  const double ratio = shock.pulses[kMeasured].amplitude / shock.pulses[kReference].amplitude;
  figures[kRatio][kReference] =
      Formatted(ratio, LevelFormat(ratio, "%.3f"), DivideUnit(units[kMeasured], units[kReference]));
  figures[kDelay][kReference] = Formatted((shock.trigger_s[kMeasured] - shock.trigger_s[kReference]) * 1000,
                                          time_format(1000 / sizes.rate_hz), kMilliseconds);
  return figures;
}

std::vector<float> ResultsForHost(const Figures& figures) {
  std::vector<float> results;
  for (const Row row : {kAmplitude, kWidth50, kWidth10, kNoiseLevel, kThreshold, kIntegral, kDoubleIntegral, kFs,
                        kTriggerTime, kSignalToNoise, kRatio, kDelay, kRise, kFall, kDip, kWidth0}) {
    results.push_back(static_cast<float>(figures[row][kReference].value));
    if (row < kRule) results.push_back(static_cast<float>(figures[row][kMeasured].value));
  }
  return results;
}

}  // namespace qelora::modalscope
