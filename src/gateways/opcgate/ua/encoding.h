#pragma once

// The built-in types of OPC UA and their binary encoding.

#include <QByteArray>
#include <QHashFunctions>
#include <QString>
#include <QStringList>
#include <bit>
#include <chrono>
#include <cstdint>
#include <type_traits>
#include <vector>

#include "gateways/opcgate/ua/status.h"
#include "platform/bytes.h"

namespace qelora::ua {

static_assert(std::endian::native == std::endian::little, "numbers are copied as they lie in memory");

/// The numbers of the built-in types, which are also the identifiers of their nodes.
enum class Type : std::uint8_t {
  kNull,
  kBoolean,
  kSByte,
  kByte,
  kInt16,
  kUInt16,
  kInt32,
  kUInt32,
  kInt64,
  kUInt64,
  kFloat,
  kDouble,
  kString,
  kDateTime,
  kGuid,
  kByteString,
  kXmlElement,
  kNodeId,
  kExpandedNodeId,
  kStatusCode,
  kQualifiedName,
  kLocalizedText,
  kExtensionObject,
  kDataValue,
  kVariant,
};

/// Ticks of 100 ns since 1601 (UTC); 0 is no time.
enum class DateTime : std::int64_t {};
DateTime ToDateTime(std::chrono::system_clock::time_point time);

struct NodeId {
  enum class Kind : std::uint8_t { kNumber = 2, kString, kGuid, kOpaque };

  std::uint16_t space = 0;
  Kind kind = Kind::kNumber;
  std::uint32_t number = 0;
  QByteArray bytes;  ///< Of the other kinds; a string in UTF-8.

  /// A node that the standard defines; 0 is none.
  static NodeId Standard(std::uint32_t number) { return {0, Kind::kNumber, number, {}}; }

  bool operator==(const NodeId&) const = default;
  friend std::size_t qHash(const NodeId& id, std::size_t seed) { return qHashMulti(seed, id.number, id.bytes); }
};

struct QualifiedName {
  std::uint16_t space = 0;
  QString name;

  bool operator==(const QualifiedName&) const = default;
};

struct LocalizedText {
  QString text;
};

struct ExtensionObject {
  NodeId encoding;
  QByteArray body;
};

/// A value of any type, kept as it travels: the server only hands values on and compares them.
struct Variant {
  QByteArray encoded = QByteArray::fromRawData("", 1);

  /// `Value` must be what encodes `type`.
  template <typename Value>
  static Variant Of(Type type, const Value& value);
  static Variant OfTexts(const QStringList& texts);

  /// For an array it equals no type.
  Type type() const { return static_cast<Type>(encoded.front()); }
  template <typename Value>
  Value As() const;

  bool operator==(const Variant&) const = default;
};

struct DataValue {
  Variant value = {};
  Status status = Status::kGood;
  DateTime source_time = {};
  DateTime server_time = {};
};

/// The length of an empty array, and of a null text or byte string.
inline constexpr std::int32_t kEmpty = 0;
inline constexpr std::int32_t kNull = -1;

template <typename Value>
concept Number = std::is_arithmetic_v<Value> || std::is_enum_v<Value>;

class Encoder {
 public:
  template <Number Value>
  Encoder& operator<<(Value number) {
    return Raw(platform::BytesOf(number));
  }
  Encoder& operator<<(const QByteArray& byte_string);
  Encoder& operator<<(const QString& text) { return *this << text.toUtf8(); }
  Encoder& operator<<(const NodeId& id);
  Encoder& operator<<(const QualifiedName& name) { return *this << name.space << name.name; }
  Encoder& operator<<(const LocalizedText& text);
  Encoder& operator<<(const ExtensionObject& object);
  Encoder& operator<<(const Variant& value) { return Raw(value.encoded); }
  /// Times that are 0, and the value beside a bad status, are left out.
  Encoder& operator<<(const DataValue& value);

  /// The length that begins an array.
  Encoder& Count(std::size_t count) { return *this << static_cast<std::int32_t>(count); }
  Encoder& Raw(QByteArrayView bytes);

  const QByteArray& bytes() const { return bytes_; }

 private:
  QByteArray bytes_;
};

/// Throws `ProtocolError` for whatever is malformed, before anything is allocated for it.
class Decoder {
 public:
  explicit Decoder(QByteArrayView bytes) : rest_(bytes) {}

  template <typename Value>
  Value Read() {
    Value value{};
    *this >> value;
    return value;
  }

  template <typename... Values>
  void Skip() {
    (Read<Values>(), ...);
  }

  template <typename Value>
  void SkipArray() {
    for (int left = Count(); left > 0; --left) Read<Value>();
  }

  /// An array of a request's operations. Throws `ServiceFault` when there are none or too many.
  template <typename Value>
  std::vector<Value> Operations() {
    std::vector<Value> operations;
    for (int left = OperationCount(); left > 0; --left) operations.push_back(Read<Value>());
    return operations;
  }

  /// The length that begins an array: at most the bytes that are left.
  int Count();
  QByteArrayView Take(qsizetype size);
  QByteArrayView Rest() const { return rest_; }

  template <Number Value>
  Decoder& operator>>(Value& number) {
    number = platform::FromBytes<Value>(Take(sizeof number));
    return *this;
  }
  Decoder& operator>>(bool& flag);
  Decoder& operator>>(QByteArray& byte_string);
  Decoder& operator>>(QString& text);
  Decoder& operator>>(NodeId& id);
  Decoder& operator>>(QualifiedName& name) { return *this >> name.space >> name.name; }
  Decoder& operator>>(LocalizedText& text);
  Decoder& operator>>(ExtensionObject& object);
  Decoder& operator>>(Variant& value);
  Decoder& operator>>(DataValue& value);

 private:
  int OperationCount();
  NodeId NodeIdOfForm(std::uint8_t form);
  void SkipVariant();
  void SkipValue(Type type);

  QByteArrayView rest_;
  int depth_ = 0;
};

template <typename Value>
Variant Variant::Of(Type type, const Value& value) {
  return {(Encoder() << type << value).bytes()};
}

template <typename Value>
Value Variant::As() const {
  return Decoder(QByteArrayView(encoded).sliced(1)).Read<Value>();
}

/// For tokens and nonces.
QByteArray RandomBytes(qsizetype count);

}  // namespace qelora::ua
