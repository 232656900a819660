#include "formats/signal_header.h"

#include <QRegularExpression>
#include <cmath>
#include <limits>

#include "formats/one_line.h"
#include "platform/decimal_text.h"
#include "platform/files.h"
#include "platform/numbers.h"
#include "platform/text.h"

namespace qelora::formats {
namespace {

using platform::FormatNumber;

constexpr qint64 kLongestHeaderBytes = 1 << 20;
constexpr char kNoCorrection[] = "0";

/// One line for each key: the name is left out, and the CHANNEL line is taken apart.
QStringList KeyLines(const QStringList& lines) {
  QStringList key_lines;
  for (const QString& line : lines.mid(1)) {
    key_lines += line.startsWith("CHANNEL ", Qt::CaseInsensitive) ? line.split('\t') : QStringList{line};
  }
  return key_lines;
}

/// A letter, "f" for floating point, and the width in 16-bit words.
std::optional<SampleFormat> ParseFormat(const QString& text) {
  const bool is_float = text.startsWith('f', Qt::CaseInsensitive);
  const QString words = text.mid(1);
  if (words == "2") return is_float ? SampleFormat::kFloat32 : SampleFormat::kInt32;
  if (!is_float && (words.isEmpty() || words == "1")) return SampleFormat::kInt16;
  return std::nullopt;
}

}  // namespace

double UnitsPerCount(double volts_per_count, double gain, double sense, double amplification) {
  const auto or_one = [](double term) { return term != 0 ? term : 1; };
  return or_one(volts_per_count) / or_one(gain) / or_one(sense) / or_one(amplification);
}

std::optional<SignalHeader> SignalHeader::Read(const QString& path) {
  const auto bytes = platform::ReadWholeFile(path, kLongestHeaderBytes);
  return bytes ? std::optional(SignalHeader(*bytes)) : std::nullopt;
}

SignalHeader::SignalHeader(const QByteArray& bytes) : SignalHeader(platform::DecodeTextFile(bytes).split('\n')) {
  // Old headers mark a name in the OEM code page with "; ".
  if (bytes.startsWith(';')) name_ = OneLine(platform::FromOem(bytes.left(bytes.indexOf('\n')).mid(2)).remove('\r'));
}

SignalHeader::SignalHeader(const QStringList& lines) : name_(OneLine(lines.first())), values_(KeyLines(lines)) {}

std::optional<QString> SignalHeader::Text(const QString& key) const {
  const std::optional<QString> text = values_.Value(key);
  return text ? std::optional(OneLine(*text)) : std::nullopt;
}

std::optional<double> SignalHeader::Number(const QString& key) const {
  const auto number = platform::LeadingNumber(Text(key).value_or(QString()).replace(',', '.'));
  return number && std::abs(*number) <= std::numeric_limits<float>::max() ? number : std::nullopt;
}

double SignalHeader::NonZero(const QString& key, double fallback) const {
  const double number = Number(key).value_or(0);
  return number != 0 ? number : fallback;
}

double SignalHeader::UnitsPerCount() const {
  const auto term = [this](const char* key) { return Number(key).value_or(0); };
  return formats::UnitsPerCount(term("ABSVOLT"), term("GAIN"), term("SENSE"), term("AMPL"));
}

std::optional<SampleCoding> SignalHeader::Coding() const {
  const auto format = ParseFormat(Text("FORMAT").value_or(QString()));
  if (!format) return std::nullopt;
  return SampleCoding{*format, static_cast<float>(UnitsPerCount()), static_cast<float>(NonZero("DC", 0))};
}

QString SignalHeader::Correction() const {
  const QString path = Text("AFCH").value_or(QString());
  return path == kNoCorrection ? QString() : path;
}

std::optional<QDateTime> SignalHeader::Start() const {
  static const QRegularExpression kMoment(R"(^(\d\d?)-(\d\d?)- *(\d{1,4}) (\d\d?): ?(\d\d?): ?(\d\d?)(?:\.(\d*))?)");
  const auto match = kMoment.match(Text("DATE").value_or(QString()) + ' ' + Text("START").value_or(QString()));
  if (!match.hasMatch()) return std::nullopt;
  const auto field = [&](int index) { return match.captured(index).toInt(); };
  const QDate date(field(3), field(2), field(1));
  const QTime time(field(4), field(5), field(6), match.captured(7).leftJustified(3, '0', true).toInt());
  return date.isValid() && time.isValid() ? std::optional(QDateTime(date, time)) : std::nullopt;
}

int SignalHeader::StartMicroseconds() const {
  static const QRegularExpression kFraction(R"(^[^.]*\.(\d*))");
  return kFraction.match(Text("START").value_or(QString())).captured(1).leftJustified(6, '0', true).toInt();
}

QByteArray EncodeSignalHeader(const QString& name, const std::vector<std::pair<const char*, QString>>& values) {
  QString text = OneLine(name) + '\n';
  for (const auto& [key, value] : values) text += key + (value.isEmpty() ? QString() : ' ' + value) + '\n';
  return platform::EncodeTextFile(text, platform::TextEncoding::kAnsi);
}

QByteArray FormatSignalHeader(const SignalDescription& signal) {
  const float sense = signal.sense != 0 ? signal.sense : 1;
  const QDateTime start = signal.start.toLocalTime();
  return EncodeSignalHeader(
      signal.name, {{"COMMENT", {}},
                    {"GAIN", "1.0"},
                    {"ABSVOLT", FormatNumber(u"%g", signal.min_level * sense)},
                    {"FRQ", ' ' + platform::DecimalText(signal.rate_hz)},
                    {"TMI", "0"},
                    {"FRL", "0.0"},
                    {"FRH", FormatNumber(u"%7.2f", signal.rate_hz / 2)},
                    {"FORMAT", "f2"},
                    {"START", ' ' + start.toString("H:mm:ss.zzz").rightJustified(12)},
                    {"DATE", ' ' + start.toString("dd-MM-yyyy")},
                    {"CHANNEL", QString::asprintf("%d\tTypeAdc %d\tNumberAdc %d\tSerial %d\tGroupName ", signal.channel,
                                                  signal.device_type, signal.device_number, signal.serial) +
                                    OneLine(signal.group_name)},
                    {"MAXLEVEL", FormatNumber(u"%g", signal.max_level)},
                    {"SENSE", FormatNumber(u"%g", sense)},
                    {"CONVERT", OneLine(signal.unit)},
                    {"AMPL", "1.0"},
                    {"REFER", FormatNumber(u"%g", signal.reference)},
                    {"AFCH", signal.correction.isEmpty() ? kNoCorrection : OneLine(signal.correction)},
                    {"DC", FormatNumber(u"%g", signal.dc)}});
}

}  // namespace qelora::formats
