#include "platform/numbers.h"

#include <QLocale>
#include <QRegularExpression>
#include <algorithm>
#include <charconv>
#include <cmath>

namespace qelora::platform {
namespace {

constexpr int kMostFormatDigits = 2;
constexpr int kExponentDigits = 3;

/// A floating conversion of printf.
struct Conversion {
  QByteArray flags;
  int width = 0;
  int precision = 6;
  char letter = 0;
};

/// Removes the text's first character and returns it when it is one of the set; else 0.
char TakeOneOf(QStringView& text, QLatin1StringView set) {
  if (text.isEmpty() || !set.contains(text.front())) return 0;
  const char taken = text.front().toLatin1();
  text = text.sliced(1);
  return taken;
}

int TakeCount(QStringView& text) {
  int count = 0;
  for (int digits = 0; digits < kMostFormatDigits; ++digits) {
    if (const char digit = TakeOneOf(text, QLatin1StringView("0123456789"))) count = 10 * count + (digit - '0');
  }
  return count;
}

/// Removes the conversion that the text after a "%" begins with; leaves the text alone when there is none.
std::optional<Conversion> TakeConversion(QStringView& text) {
  QStringView rest = text;
  Conversion conversion;
  while (const char flag = TakeOneOf(rest, QLatin1StringView("-+ #0"))) conversion.flags += flag;
  conversion.width = TakeCount(rest);
  if (TakeOneOf(rest, QLatin1StringView("."))) conversion.precision = TakeCount(rest);
  TakeOneOf(rest, QLatin1StringView("l"));
  conversion.letter = TakeOneOf(rest, QLatin1StringView("feEgG"));
  if (!conversion.letter) return std::nullopt;
  text = rest;
  return conversion;
}

QString Print(const Conversion& conversion, double value) {
  QString text = QString::asprintf('%' + conversion.flags + ".*" + conversion.letter, conversion.precision, value);
  if (const qsizetype mark = text.indexOf('e', 0, Qt::CaseInsensitive); mark >= 0) {
    const qsizetype first_digit = mark + 2;
    text = text.left(first_digit) + text.sliced(first_digit).rightJustified(kExponentDigits, '0');
  }
  if (conversion.flags.contains('-')) return text.leftJustified(conversion.width);
  if (!conversion.flags.contains('0') || !std::isfinite(value)) return text.rightJustified(conversion.width);
  const qsizetype sign_length = text.front().isDigit() ? 0 : 1;
  return text.left(sign_length) + text.sliced(sign_length).rightJustified(conversion.width - sign_length, '0');
}

/// Removes the blanks and the number that the text begins with.
template <typename Number>
std::optional<Number> TakeNumber(std::string_view& text) {
  text.remove_prefix(std::min(text.find_first_not_of(" \t\r\n"), text.size()));
  if (text.starts_with('+') && !text.starts_with("+-")) text.remove_prefix(1);
  Number number{};
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  if (error != std::errc() || !std::isfinite(number)) return std::nullopt;
  text.remove_prefix(end - text.data());
  return number;
}

template <typename Number>
std::optional<Number> Leading(QStringView text) {
  const QByteArray bytes = text.toLatin1();
  std::string_view rest(bytes.constData(), bytes.size());
  return TakeNumber<Number>(rest);
}

/// A blank that stands elsewhere stays, and makes the text no number.
QString WithoutThousandsBlanks(QStringView text) {
  if (std::ranges::none_of(text, [](QChar c) { return c.isSpace(); })) return text.toString();
  static const QRegularExpression kThousands(R"(^[-+]?\d{1,3}(?:[ \x{A0}\x{2009}\x{202F}]\d{3})+(?!\d))");
  const qsizetype length = kThousands.match(text).capturedLength();
  QString whole_part = text.first(length).toString();
  return whole_part.removeIf([](QChar c) { return c.isSpace(); }).append(text.sliced(length));
}

}  // namespace

QString FormatNumbers(QStringView format, std::initializer_list<double> values) {
  QString text;
  const double* value = values.begin();
  for (qsizetype percent = 0; (percent = format.indexOf(u'%')) >= 0;) {
    text += format.first(percent);
    format = format.sliced(percent + 1);
    const bool may_convert = !TakeOneOf(format, QLatin1StringView("%")) && value != values.end();
    const std::optional<Conversion> conversion = may_convert ? TakeConversion(format) : std::nullopt;
    text += conversion ? Print(*conversion, *value++) : QStringLiteral("%");
  }
  return text.append(format);
}

QString FormatNumber(QStringView format, double value) {
  return FormatNumbers(format, {value});
}

QChar UserDecimalSeparator() {
  const QString separator = QLocale().decimalPoint();
  return separator.isEmpty() ? u'.' : separator.front();
}

std::optional<double> ParseNumber(QStringView text) {
  const QByteArray bytes = WithoutThousandsBlanks(text.trimmed()).toLatin1().replace(',', '.');
  std::string_view rest(bytes.constData(), bytes.size());
  const std::optional<double> number = TakeNumber<double>(rest);
  return rest.empty() ? number : std::nullopt;
}

QString WithoutUnit(QStringView text, const QString& format) {
  static const QRegularExpression kConversion("^[^%]*%[^feEgG%]*[feEgG]");
  const QString unit = FormatNumbers(QString(format).remove(kConversion), {}).trimmed();
  const QStringView shown = text.trimmed();
  return (shown.endsWith(unit) ? shown.chopped(unit.size()).trimmed() : shown).toString();
}

std::optional<double> LeadingNumber(QStringView text) {
  return Leading<double>(text);
}

std::optional<std::int64_t> LeadingInteger(QStringView text) {
  return Leading<std::int64_t>(text);
}

std::vector<double> LeadingNumbers(QStringView text) {
  const QByteArray bytes = text.toLatin1();
  std::string_view rest(bytes.constData(), bytes.size());
  std::vector<double> numbers;
  while (const std::optional<double> number = TakeNumber<double>(rest)) numbers.push_back(*number);
  return numbers;
}

}  // namespace qelora::platform
