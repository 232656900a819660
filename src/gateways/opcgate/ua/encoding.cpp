#include "gateways/opcgate/ua/encoding.h"

#include <QRandomGenerator>
#include <QScopedValueRollback>

#include "gateways/opcgate/ua/limits.h"

namespace qelora::ua {
namespace {

constexpr qsizetype kGuidBytes = 16;

// The first byte of a node's identifier: one of these short forms, or its `Kind`.
constexpr std::uint8_t kTwoByteForm = 0;
constexpr std::uint8_t kFourByteForm = 1;
constexpr std::uint8_t kHasServerIndex = 0x40;
constexpr std::uint8_t kHasNamespaceUri = 0x80;

// The first byte of a localized text.
constexpr std::uint8_t kHasLocale = 1;
constexpr std::uint8_t kHasText = 2;

// The first byte of a variant, beside its type.
constexpr std::uint8_t kHasDimensions = 0x40;
constexpr std::uint8_t kIsArray = 0x80;

// The first byte of a data value.
constexpr std::uint8_t kHasValue = 1;
constexpr std::uint8_t kHasStatus = 2;
constexpr std::uint8_t kHasSourceTime = 4;
constexpr std::uint8_t kHasServerTime = 8;
constexpr std::uint8_t kHasSourcePicoseconds = 0x10;
constexpr std::uint8_t kHasServerPicoseconds = 0x20;

enum class Body : std::uint8_t { kNone, kBinary, kXml };

}  // namespace

DateTime ToDateTime(std::chrono::system_clock::time_point time) {
  using namespace std::chrono;
  using Ticks = duration<std::int64_t, std::ratio<1, 10'000'000>>;
  constexpr Ticks kBefore1970 = -sys_days(1601y / January / 1).time_since_epoch();
  return DateTime{(duration_cast<Ticks>(time.time_since_epoch()) + kBefore1970).count()};
}

Variant Variant::OfTexts(const QStringList& texts) {
  Encoder out;
  (out << static_cast<std::uint8_t>(static_cast<std::uint8_t>(Type::kString) | kIsArray)).Count(texts.size());
  for (const QString& text : texts) out << text;
  return {out.bytes()};
}

QByteArray RandomBytes(qsizetype count) {
  std::vector<std::uint32_t> words(count / 4 + 1);
  QRandomGenerator::system()->generate(words.begin(), words.end());
  return platform::BytesOf(words).first(count).toByteArray();
}

Encoder& Encoder::Raw(QByteArrayView bytes) {
  bytes_.append(bytes);
  return *this;
}

Encoder& Encoder::operator<<(const QByteArray& byte_string) {
  return byte_string.isNull() ? *this << kNull : Count(byte_string.size()).Raw(byte_string);
}

Encoder& Encoder::operator<<(const NodeId& id) {
  if (id.kind == NodeId::Kind::kNumber && id.space == 0 && id.number <= UINT8_MAX) {
    return *this << kTwoByteForm << static_cast<std::uint8_t>(id.number);
  }
  if (id.kind == NodeId::Kind::kNumber && id.space <= UINT8_MAX && id.number <= UINT16_MAX) {
    return *this << kFourByteForm << static_cast<std::uint8_t>(id.space) << static_cast<std::uint16_t>(id.number);
  }
  *this << id.kind << id.space;
  if (id.kind == NodeId::Kind::kNumber) return *this << id.number;
  return id.kind == NodeId::Kind::kGuid ? Raw(id.bytes) : *this << id.bytes;
}

Encoder& Encoder::operator<<(const LocalizedText& text) {
  return text.text.isEmpty() ? *this << std::uint8_t{0} : *this << kHasText << text.text;
}

Encoder& Encoder::operator<<(const ExtensionObject& object) {
  *this << object.encoding;
  return object.body.isNull() ? *this << Body::kNone : *this << Body::kBinary << object.body;
}

Encoder& Encoder::operator<<(const DataValue& value) {
  const std::uint8_t has = (IsBad(value.status) ? 0 : kHasValue) | (value.status != Status::kGood ? kHasStatus : 0) |
                           (value.source_time != DateTime{} ? kHasSourceTime : 0) |
                           (value.server_time != DateTime{} ? kHasServerTime : 0);
  *this << has;
  if (has & kHasValue) *this << value.value;
  if (has & kHasStatus) *this << value.status;
  if (has & kHasSourceTime) *this << value.source_time;
  if (has & kHasServerTime) *this << value.server_time;
  return *this;
}

QByteArrayView Decoder::Take(qsizetype size) {
  if (size > rest_.size()) throw ProtocolError{};
  const QByteArrayView taken = rest_.first(size);
  rest_ = rest_.sliced(size);
  return taken;
}

int Decoder::Count() {
  const auto count = Read<std::int32_t>();
  if (count < kNull || count > rest_.size()) throw ProtocolError{};
  return std::max(count, 0);
}

int Decoder::OperationCount() {
  const int count = Count();
  if (count == 0) throw ServiceFault{Status::kBadNothingToDo};
  if (count > kMostOperations) throw ServiceFault{Status::kBadTooManyOperations};
  return count;
}

Decoder& Decoder::operator>>(bool& flag) {
  flag = Read<std::uint8_t>() != 0;
  return *this;
}

Decoder& Decoder::operator>>(QByteArray& byte_string) {
  byte_string = Take(Count()).toByteArray();
  return *this;
}

Decoder& Decoder::operator>>(QString& text) {
  text = QString::fromUtf8(Take(Count()));
  return *this;
}

Decoder& Decoder::operator>>(NodeId& id) {
  id = NodeIdOfForm(Read<std::uint8_t>());
  return *this;
}

NodeId Decoder::NodeIdOfForm(std::uint8_t form) {
  if (form == kTwoByteForm) return NodeId::Standard(Read<std::uint8_t>());
  if (form == kFourByteForm) return {Read<std::uint8_t>(), NodeId::Kind::kNumber, Read<std::uint16_t>(), {}};
  const auto space = Read<std::uint16_t>();
  switch (const NodeId::Kind kind{form}) {
    case NodeId::Kind::kNumber:
      return {space, kind, Read<std::uint32_t>(), {}};
    case NodeId::Kind::kGuid:
      return {space, kind, 0, Take(kGuidBytes).toByteArray()};
    case NodeId::Kind::kString:
    case NodeId::Kind::kOpaque:
      return {space, kind, 0, Read<QByteArray>()};
    default:
      throw ProtocolError{};
  }
}

Decoder& Decoder::operator>>(LocalizedText& text) {
  const auto has = Read<std::uint8_t>();
  if (has & kHasLocale) Skip<QString>();
  return has & kHasText ? *this >> text.text : *this;
}

Decoder& Decoder::operator>>(ExtensionObject& object) {
  *this >> object.encoding;
  const auto body = Read<Body>();
  if (body > Body::kXml) throw ProtocolError{};
  return body != Body::kNone ? *this >> object.body : *this;
}

Decoder& Decoder::operator>>(Variant& value) {
  const QByteArrayView start = rest_;
  SkipVariant();
  value.encoded = start.chopped(rest_.size()).toByteArray();
  return *this;
}

Decoder& Decoder::operator>>(DataValue& value) {
  const auto has = Read<std::uint8_t>();
  if (has & kHasValue) *this >> value.value;
  if (has & kHasStatus) *this >> value.status;
  if (has & kHasSourceTime) *this >> value.source_time;
  if (has & kHasSourcePicoseconds) Skip<std::uint16_t>();
  if (has & kHasServerTime) *this >> value.server_time;
  if (has & kHasServerPicoseconds) Skip<std::uint16_t>();
  return *this;
}

void Decoder::SkipVariant() {
  const QScopedValueRollback nested(depth_, depth_ + 1);
  if (depth_ > kMostNesting) throw ProtocolError{Status::kBadEncodingLimitsExceeded};
  const auto head = Read<std::uint8_t>();
  const auto type = static_cast<Type>(head & ~(kIsArray | kHasDimensions));
  if (type == Type::kNull) return;
  for (int left = head & kIsArray ? Count() : 1; left > 0; --left) SkipValue(type);
  if (head & kHasDimensions) SkipArray<std::int32_t>();
}

void Decoder::SkipValue(Type type) {
  switch (type) {
    case Type::kBoolean:
    case Type::kSByte:
    case Type::kByte:
      return Skip<std::uint8_t>();
    case Type::kInt16:
    case Type::kUInt16:
      return Skip<std::uint16_t>();
    case Type::kInt32:
    case Type::kUInt32:
    case Type::kFloat:
    case Type::kStatusCode:
      return Skip<std::uint32_t>();
    case Type::kInt64:
    case Type::kUInt64:
    case Type::kDouble:
    case Type::kDateTime:
      return Skip<std::uint64_t>();
    case Type::kGuid:
      return Skip<std::uint64_t, std::uint64_t>();
    case Type::kString:
    case Type::kByteString:
    case Type::kXmlElement:
      return Skip<QByteArray>();
    case Type::kNodeId:
      return Skip<NodeId>();
    case Type::kExpandedNodeId: {
      const auto form = Read<std::uint8_t>();
      NodeIdOfForm(form & ~(kHasNamespaceUri | kHasServerIndex));
      if (form & kHasNamespaceUri) Skip<QByteArray>();
      if (form & kHasServerIndex) Skip<std::uint32_t>();
      return;
    }
    case Type::kQualifiedName:
      return Skip<QualifiedName>();
    case Type::kLocalizedText:
      return Skip<LocalizedText>();
    case Type::kExtensionObject:
      return Skip<ExtensionObject>();
    case Type::kDataValue:
      return Skip<DataValue>();
    case Type::kVariant:
      return SkipVariant();
    default:  // No variant may hold a DiagnosticInfo.
      throw ProtocolError{};
  }
}

}  // namespace qelora::ua
