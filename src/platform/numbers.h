#pragma once

#include <QString>
#include <QStringView>
#include <cstdint>
#include <initializer_list>
#include <optional>
#include <vector>

/// Numbers as text, the same under every locale: "." separates the fraction and an exponent has three digits.
namespace qelora::platform {

/// The safe formatter, for any text, also one that holds a channel name or a unit. Each floating conversion of printf
/// (%f, %e, %g and their capitals, with flags, width, precision and "l") prints the next value, and "%%" prints "%".
/// Everything else stands as it is, also a conversion for which no value is left.
QString FormatNumbers(QStringView format, std::initializer_list<double> values);
QString FormatNumber(QStringView format, double value);

/// The user's decimal separator, for the formats that ask for it.
QChar UserDecimalSeparator();

/// The suite's one reader for numbers that a user types: with "." or ",", an exponent, blanks between thousands and
/// around it. The whole text is the number, or none: then what was typed must change nothing. Empty unless finite.
std::optional<double> ParseNumber(QStringView text);

/// A text that the format's one conversion has written, and the user perhaps edited, without what the format puts after
/// the number, such as a unit.
QString WithoutUnit(QStringView text, const QString& format);

/// The number that the text begins with, as scanf reads it: blanks are skipped and what follows is ignored.
std::optional<double> LeadingNumber(QStringView text);
std::optional<std::int64_t> LeadingInteger(QStringView text);

/// The numbers that the text begins with, up to the first word that is none.
std::vector<double> LeadingNumbers(QStringView text);

}  // namespace qelora::platform
