#pragma once

// The services Read and Write.

#include "gateways/opcgate/ua/address_space.h"

namespace qelora::ua {

enum class Attribute : std::uint32_t {
  kNodeId = 1,
  kNodeClass,
  kBrowseName,
  kDisplayName,
  kIsAbstract = 8,
  kSymmetric,
  kEventNotifier = 12,
  kValue,
  kDataType,
  kValueRank,
  kAccessLevel = 17,
  kUserAccessLevel,
  kHistorizing = 20,
};

struct ReadValueId {
  NodeId node;
  Attribute attribute = Attribute::kValue;
  bool has_index_range = false;
  bool has_other_encoding = false;
};

Decoder& operator>>(Decoder& in, ReadValueId& id);

enum class Timestamps : std::int32_t { kSource, kServer, kBoth, kNeither };

/// Throws `ServiceFault` for any other number.
Timestamps ReadTimestamps(Decoder& in);

/// With the source's time where there is one, and not the server's.
DataValue ReadAttribute(const AddressSpace& space, const ReadValueId& id);
/// The same when the node has been looked up already; null stands for one that is missing.
DataValue ReadAttribute(const AddressSpace& space, const Node* node, const ReadValueId& id);
DataValue WithTimestamps(DataValue value, Timestamps wanted, DateTime now);

void Read(const AddressSpace& space, Decoder& in, Encoder& out);
void Write(AddressSpace& space, Decoder& in, Encoder& out);

}  // namespace qelora::ua
