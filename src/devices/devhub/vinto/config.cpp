#include "devices/devhub/vinto/config.h"

#include <QDateTime>
#include <algorithm>
#include <charconv>
#include <cstring>

#include "devices/devhub/model/names.h"
#include "devices/devhub/model/number_text.h"
#include "platform/bytes.h"
#include "platform/numbers.h"
#include "platform/saturated.h"
#include "platform/text.h"

namespace qelora::devhub::vinto {
namespace {

using enum formats::FieldType;
using platform::FromBytes;

constexpr char kSensorTimeFormat[] = "dd.MM.yyyy HH:mm";
constexpr int kHexadecimal = 16;

/// The text of a value, or of an entry in its list.
QString StoredText(formats::FieldType type, QByteArrayView bytes) {
  switch (type) {
    case kText:
    case kTextList:
    case kChoice:
      return platform::ReadField(std::span(bytes.data(), bytes.size()));
    case kInt16:
      return QString::number(FromBytes<std::int16_t>(bytes));
    case kInt32:
    case kInt32List:
      return QString::number(FromBytes<std::int32_t>(bytes));
    case kUint16:
      return QString::number(FromBytes<std::uint16_t>(bytes));
    case kUint32:
    case kIpAddress:
      return QString::number(FromBytes<std::uint32_t>(bytes));
    case kFloat:
      return GeneralText(FromBytes<float>(bytes));
    case kFloatList:
      return GeneralText(FromBytes<float>(bytes), kExactFloatDigits);
    case kTime:
      return QDateTime::fromSecsSinceEpoch(FromBytes<std::uint32_t>(bytes), Qt::UTC).toString(kSensorTimeFormat);
    case kHex32:
      return QString::number(FromBytes<std::uint32_t>(bytes), kHexadecimal);
    case kInt64:
      return QString::number(FromBytes<std::int64_t>(bytes));
    case kHex64:
      return QString::number(FromBytes<std::uint64_t>(bytes), kHexadecimal);
    case kMacAddress:
      return MacText(bytes.first(formats::ElementBytes(kMacAddress)));
    case kModel:
      return model_name(FromBytes<std::uint32_t>(bytes));
    default:
      return {};
  }
}

/// Empty unless the whole text is a number that the type can hold.
template <typename Integer>
std::optional<Integer> ParseInteger(const QString& text, int base = 10) {
  const QByteArray digits = text.toUtf8();
  Integer value = 0;
  const auto [end, error] = std::from_chars(digits.begin(), digits.end(), value, base);
  if (error == std::errc() && end == digits.end()) return value;
  const std::optional<double> number = base == 10 ? platform::ParseNumber(text) : std::nullopt;
  return number && platform::Saturated<Integer>(*number) == *number ? std::optional<Integer>(*number) : std::nullopt;
}

std::optional<std::uint32_t> ParseSensorTime(const QString& text) {
  // Date and time apart, so that the computer's time zone has no say.
  const QDate date = QDate::fromString(text.section(' ', 0, 0), "d.M.yyyy");
  const QTime time = QTime::fromString(text.section(' ', 1), "H:mm");
  if (!date.isValid() || !time.isValid()) return std::nullopt;
  const qint64 seconds = QDateTime(date, time, Qt::UTC).toSecsSinceEpoch();
  return std::in_range<std::uint32_t>(seconds) ? std::optional<std::uint32_t>(seconds) : std::nullopt;
}

template <typename Value>
std::optional<QByteArray> Encoded(const std::optional<Value>& value) {
  return value ? std::optional(platform::BytesOf(*value).toByteArray()) : std::nullopt;
}

}  // namespace

std::span<char> param::Bytes() const {
  return std::span(map_->values).subspan(field_.offset, field_.Bytes());
}

bool param::takes_text() const {
  return editable() && type() >= kText && type() <= kIpAddress;
}

QString param::value_text() const {
  const QByteArrayView bytes = platform::BytesOf(Bytes());
  return type() == kChoice ? choices().value(FromBytes<std::int32_t>(bytes)) : StoredText(type(), bytes);
}

QStringList param::choices() const {
  QStringList texts;
  for (const QByteArray& choice : field_.choices) texts << StoredText(type(), choice);
  return texts;
}

std::optional<QByteArray> param::Encode(const QString& text) const {
  switch (type()) {
    case kText:
    case kTextList: {
      QByteArray field(static_cast<qsizetype>(Bytes().size()), '\0');
      platform::WriteField(std::span(field.data(), field.size()), text);
      return field;
    }
    case kInt16:
      return Encoded(ParseInteger<std::int16_t>(text));
    case kInt32:
    case kInt32List:
      return Encoded(ParseInteger<std::int32_t>(text));
    case kUint16:
      return Encoded(ParseInteger<std::uint16_t>(text));
    case kUint32:
    case kIpAddress:
      return Encoded(ParseInteger<std::uint32_t>(text));
    case kFloat:
    case kFloatList:
      return Encoded(ParseFloat(text));
    case kChoice: {
      const auto number = ParseInteger<std::uint32_t>(text);
      return number < field_.choices.size() ? Encoded(number) : std::nullopt;
    }
    case kTime:
      return Encoded(ParseSensorTime(text));
    case kHex32:
      return Encoded(ParseInteger<std::uint32_t>(text, kHexadecimal));
    case kInt64:
      return Encoded(ParseInteger<std::int64_t>(text));
    case kHex64:
      return Encoded(ParseInteger<std::uint64_t>(text, kHexadecimal));
    default:
      return std::nullopt;
  }
}

void param::set_value_text(const QString& text) const {
  if (const auto bytes = Encode(text)) std::ranges::copy(*bytes, Bytes().begin());
}

param::Point param::point() const {
  return FromBytes<Point>(platform::BytesOf(Bytes()));
}

void param::set_point(const Point& point) const {
  if (type() == kPoint) std::memcpy(Bytes().data(), &point, sizeof point);
}

config decode(const MapView& map) {
  // Copies, since mbbridge may write while the lengths are checked and followed.
  const QByteArray values = map->Values().toByteArray();
  const QByteArray descriptions = map->Descriptions().toByteArray();
  config pages;
  for (const formats::SensorPage& found : formats::ReadSensorPages(values, descriptions)) {
    page& added = pages.emplace_back(page{found.name, found.title, found.values.type, {}});
    for (const formats::SensorField& field : found.fields) added.params.emplace_back(map, field);
  }
  return pages;
}

}  // namespace qelora::devhub::vinto
