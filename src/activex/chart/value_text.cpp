#include "activex/chart/value_text.h"

#include <cmath>

#include "platform/numbers.h"

namespace qelora::chart {

QString ValueText(QStringView format, double value) {
  return std::isnan(value) ? "NaN" : platform::FormatNumber(format, value);
}

}  // namespace qelora::chart
