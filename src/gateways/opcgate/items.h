#pragma once

// The nodes and tags that the user puts together.

#include <QString>
#include <cstdint>

#include "gateways/opcgate/ua/encoding.h"

namespace qelora::opcgate {

enum class Protocol { kNone, kRtu, kTcp, kEmpty };

/// For a device's tags, also the MODBUS function that reads them.
enum class ObjectType { kNone, kCoil, kDiscreteInput, kHoldingRegister, kInputRegister };

/// The numbers are those of configuration files.
enum class TagType { kLong = 3, kFloat = 4, kString = 8, kByte = 16 };

constexpr bool IsKnown(TagType type) {
  return type == TagType::kLong || type == TagType::kFloat || type == TagType::kString || type == TagType::kByte;
}

enum class Quality { kBad = 0, kUncertain = 64, kGood = 192 };

enum class Result {
  kDone = 0,
  kNoServer = -1,
  kInvalidParent = -2,
  kUnauthorizedType = -3,
  kMissingParent = -4,
  kInvalidName = -5,
  kExists = -6,
  kFailed = -7,
};

struct NodeSettings {
  Protocol protocol = Protocol::kEmpty;
  QString port = {};
  int speed = 0;
  int slave = 0;
  bool simulate = false;
};

struct TagSettings {
  TagType type = TagType::kLong;
  ObjectType object_type = ObjectType::kNone;
  int address = 0;
  Quality quality = Quality::kUncertain;
  int lifetime = 0;  ///< Only kept.
  QString initial_value = {};

  bool IsWritable() const {
    return object_type != ObjectType::kDiscreteInput && object_type != ObjectType::kInputRegister;
  }
};

/// A number as the value of a tag. A Byte takes its low byte, and a String stays empty.
ua::Variant TagValue(TagType type, double number);
ua::Variant InitialValue(const TagSettings& tag);
ua::Variant SimulatedValue(TagType type);

QString ValueText(const ua::Variant& value);
QString QualityText(ua::Status status);
QString TypeText(TagType type);
QString ProtocolText(Protocol protocol);
/// The whole message for a failure.
QString ErrorText(Result result);
/// Of a node whose slave cannot be reached at all.
QString WhyNotConnected(const NodeSettings& settings);

}  // namespace qelora::opcgate
