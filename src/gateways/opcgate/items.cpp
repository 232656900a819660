#include "gateways/opcgate/items.h"

#include <QRandomGenerator>

#include "platform/numbers.h"
#include "platform/saturated.h"

namespace qelora::opcgate {

ua::Variant TagValue(TagType type, double number) {
  switch (type) {
    case TagType::kLong:
      return ua::Variant::Of(ua::Type::kInt32, platform::Saturated<std::int32_t>(number));
    case TagType::kFloat:
      return ua::Variant::Of(ua::Type::kFloat, platform::Saturated<float>(number));
    case TagType::kByte:
      return ua::Variant::Of(ua::Type::kSByte, static_cast<std::int8_t>(platform::Saturated<std::int32_t>(number)));
    default:
      return ua::Variant::Of(ua::Type::kString, QByteArray(""));
  }
}

ua::Variant InitialValue(const TagSettings& tag) {
  if (tag.type == TagType::kString && !tag.initial_value.isEmpty()) {
    return ua::Variant::Of(ua::Type::kString, tag.initial_value);
  }
  return TagValue(tag.type, platform::ParseNumber(tag.initial_value).value_or(0));
}

ua::Variant SimulatedValue(TagType type) {
  constexpr int kWordLimit = 65535;
  constexpr int kByteLimit = 127;
  QRandomGenerator& random = *QRandomGenerator::global();
  const double number = random.bounded(type == TagType::kByte ? kByteLimit : kWordLimit);
  return TagValue(type, type == TagType::kFloat ? number / random.bounded(1, kWordLimit) : number);
}

QString ValueText(const ua::Variant& value) {
  switch (value.type()) {
    case ua::Type::kInt32:
      return QString::number(value.As<std::int32_t>());
    case ua::Type::kSByte:
      return QString::number(value.As<std::int8_t>());
    case ua::Type::kFloat:
      return platform::FormatNumber(u"%f", value.As<float>());
    default:
      return value.As<QString>();
  }
}

QString QualityText(ua::Status status) {
  return status == ua::Status::kGood ? "Good" : ua::IsBad(status) ? "Bad" : "Uncertain";
}

QString TypeText(TagType type) {
  return type == TagType::kLong    ? "Long"
         : type == TagType::kFloat ? "Float"
         : type == TagType::kByte  ? "Byte"
                                   : "String";
}

QString ProtocolText(Protocol protocol) {
  return protocol == Protocol::kRtu ? "Modbus RTU" : protocol == Protocol::kTcp ? "Modbus TCP" : "None";
}

QString ErrorText(Result result) {
  const QString text = "An error has occurred. ";
  switch (result) {
    case Result::kNoServer:
      return text + "Cannot create server object.";
    case Result::kInvalidParent:
      return text + "Invalid parent name.";
    case Result::kUnauthorizedType:
      return text + "Unauthorized data type.";
    case Result::kMissingParent:
      return text + "The specified parent does not exist.";
    case Result::kInvalidName:
      return text + "Invalid name.";
    case Result::kExists:
      return text + "Node/Tag already exists.";
    default:
      return text;
  }
}

QString WhyNotConnected(const NodeSettings& settings) {
  return settings.protocol == Protocol::kRtu ? settings.port + " is missing or taken"
                                             : ProtocolText(settings.protocol) + " is not supported";
}

}  // namespace qelora::opcgate
