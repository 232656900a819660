#include "analysis/syncaverage/description.h"

#include "analysis/common/level_scale.h"
#include "frame/value_format.h"
#include "platform/format_literal.h"

namespace qelora::syncaverage {

bool Description::Continues(const Description& earlier) const {
  return signal.Signal() == earlier.signal.Signal() && reference.Signal() == earlier.reference.Signal() &&
         settings.decade == earlier.settings.decade && AccumulationFor(settings) == AccumulationFor(earlier.settings);
}

float Description::Reference() const {
  return signal.reference > 0 ? signal.reference : analysis::kFallbackReference;
}

QString Description::Unit() const {
  constexpr const char* kSuffixes[] = {"/c^2", "/c", "", "*c", "*c^2"};
  return signal.unit + kSuffixes[static_cast<int>(settings.integration)];
}

QString Description::LevelUnit() const {
  return settings.decibels ? "дБ" : Unit();
}

QString Description::ValueFormat() const {
  const frame::Digits digits = frame::DigitsFor(signal.max_level + shift, signal.min_level, frame::kChartDigits);
  const bool is_signal = settings.integration == analysis::Integration::kNone;
  return (is_signal ? digits.Conversion() : frame::kAnySize) + ' ' + Unit();
}

QString Description::LevelFormat() const {
  return settings.decibels ? "%7.2fдБ" : ValueFormat();
}

QString Description::AngleReadout() const {
  const double span = settings.averaging_s;
  return "<f> = " + frame::DigitsFor(span, span / kPeriodPoints, frame::kChartDigits).Conversion() + " град";
}

QString Description::ValueReadout() const {
  return platform::AsLiteral(signal.name) + " = " + ValueFormat();
}

QString Description::LevelReadout() const {
  return platform::AsLiteral(signal.name) + " = " + LevelFormat();
}

}  // namespace qelora::syncaverage
