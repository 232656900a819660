#include "viewer/recbrowse/data/cell_texts.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <cstdio>
#include <string_view>

#include "platform/decimal_text.h"
#include "platform/ole_date.h"

namespace qelora::recbrowse {

void AppendNumber(std::string& text, double value) {
  if (std::isnan(value)) {
    text += "NaN";
  } else {
    platform::AppendDecimal(text, value);
  }
}

void AppendFileNumber(std::string& text, double value) {
  if (std::isnan(value)) {
    text += "-3.40282e+038";
  } else {
    AppendNumber(text, value);
  }
}

template <std::floating_point Value>
void AppendExactNumber(std::string& text, Value value) {
  constexpr std::size_t kFewestDecimals = 6;
  std::array<char, 400> digits;  // The smallest numbers have over 300 decimals.
  const std::string_view shortest(
      digits.data(), std::to_chars(digits.begin(), digits.end(), value, std::chars_format::fixed).ptr - digits.data());
  text += shortest;
  if (!std::isfinite(value)) return;
  const std::size_t point = std::min(shortest.find('.'), shortest.size());
  if (point == shortest.size()) text += '.';
  const std::size_t decimals = shortest.size() - std::min(point + 1, shortest.size());
  if (decimals < kFewestDecimals) text.append(kFewestDecimals - decimals, '0');
}

template void AppendExactNumber(std::string& text, float value);
template void AppendExactNumber(std::string& text, double value);

double ShortestDecimal(float value) {
  std::string text;
  AppendExactNumber(text, value);
  double shortest = 0;
  std::from_chars(text.data(), text.data() + text.size(), shortest);
  return shortest;
}

double ShownValue(const Column& column, int row) {
  const Series<float>& values = column.values;
  const bool is_float = !values.AsRamp() && !values.IsExact(row);
  return column.number == kXColumn && is_float ? ShortestDecimal(values.Stored()[row]) : values[row];
}

QString CellNumber(double value) {
  constexpr std::size_t kLongestInCell = 15;
  std::string text;
  AppendNumber(text, value);
  return text.size() <= kLongestInCell ? QString::fromStdString(text) : QString::number(value, 'e', 6);
}

void AppendDate(std::string& text, double date) {
  const QDateTime moment = platform::FromOleDate(date, Qt::UTC);
  if (!moment.isValid()) {
    text += "-1/-1/-1  -1:-1:-1";
    return;
  }
  const QDate day = moment.date();
  const QTime time = moment.time();
  std::array<char, 80> digits;
  text.append(digits.data(), std::snprintf(digits.data(), digits.size(), "%i/%02i/%02i  %02i:%02i:%02i", day.year(),
                                           day.month(), day.day(), time.hour(), time.minute(), time.second()));
}

QString CellDate(double date) {
  std::string text;
  AppendDate(text, date);
  return QString::asprintf("%s:%03i", text.c_str(), platform::FromOleDate(date, Qt::UTC).time().msec());
}

}  // namespace qelora::recbrowse
