#include "registration/autolog/conversion/number_text.h"

#include <cmath>

#include "platform/decimal_text.h"
#include "platform/numbers.h"

namespace qelora::autolog {
namespace {

/// `tolerance` is the share of the value by which its text may be off.
QString TextWithin(double tolerance, QStringView format, double value) {
  const QString text = platform::FormatNumber(format, value);
  const double written = platform::LeadingNumber(text).value_or(0);
  return std::abs(written - value) <= tolerance * std::abs(value) ? text : platform::DecimalText(value);
}

}  // namespace

QString RateText(double rate_hz) {
  // A rate's error adds up over the record: this is at most half a second a day.
  return TextWithin(5e-6, u"%7.2f", rate_hz);
}

QString LevelText(double level) {
  return TextWithin(5e-4, u"%f", level);
}

}  // namespace qelora::autolog
