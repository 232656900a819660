#include "gateways/opcgate/ua/attributes.h"

#include "gateways/opcgate/ua/message.h"
#include "gateways/opcgate/ua/standard_nodes.h"

namespace qelora::ua {
namespace {

struct WriteValue {
  NodeId node;
  Attribute attribute = {};
  QString index_range;
  DataValue value;
};

Decoder& operator>>(Decoder& in, WriteValue& write) {
  return in >> write.node >> write.attribute >> write.index_range >> write.value;
}

Variant AccessLevel(bool is_writable) {
  constexpr std::uint8_t kRead = 1;
  constexpr std::uint8_t kReadAndWrite = 3;
  return Variant::Of(Type::kByte, is_writable ? kReadAndWrite : kRead);
}

/// All but the value. Empty for an attribute that the node does not have.
std::optional<Variant> Describe(const Node& node, Attribute attribute) {
  const auto when = [](bool has, const Variant& value) { return has ? std::optional(value) : std::nullopt; };
  const bool is_object = node.node_class == NodeClass::kObject;
  const bool is_variable = node.node_class == NodeClass::kVariable;
  const bool has_data_type = is_variable || node.node_class == NodeClass::kVariableType;
  switch (attribute) {
    case Attribute::kNodeId:
      return Variant::Of(Type::kNodeId, node.id);
    case Attribute::kNodeClass:
      return Variant::Of(Type::kInt32, node.node_class);
    case Attribute::kBrowseName:
      return Variant::Of(Type::kQualifiedName, node.name);
    case Attribute::kDisplayName:
      return Variant::Of(Type::kLocalizedText, LocalizedText{node.name.name});
    case Attribute::kIsAbstract:
      return when(!is_object && !is_variable, Variant::Of(Type::kBoolean, node.is_abstract));
    case Attribute::kSymmetric:
      return when(node.node_class == NodeClass::kReferenceType,
                  Variant::Of(Type::kBoolean, node.id.number == id::kReferences));
    case Attribute::kEventNotifier:
      return when(is_object, Variant::Of(Type::kByte, std::uint8_t{0}));
    case Attribute::kDataType:
      return when(has_data_type, Variant::Of(Type::kNodeId, node.data_type));
    case Attribute::kValueRank:
      return when(has_data_type, Variant::Of(Type::kInt32, node.value_rank));
    case Attribute::kAccessLevel:
      return when(is_variable, AccessLevel(node.access != Access::kReadOnly));
    case Attribute::kUserAccessLevel:
      return when(is_variable, AccessLevel(node.access == Access::kReadWrite));
    case Attribute::kHistorizing:
      return when(is_variable, Variant::Of(Type::kBoolean, false));
    default:
      return std::nullopt;
  }
}

Status WriteOne(AddressSpace& space, const WriteValue& write) {
  Node* node = space.Find(write.node);
  if (!node) return Status::kBadNodeIdUnknown;
  if (write.attribute != Attribute::kValue || node->node_class != NodeClass::kVariable) {
    return Describe(*node, write.attribute) ? Status::kBadNotWritable : Status::kBadAttributeIdInvalid;
  }
  if (node->access != Access::kReadWrite) return Status::kBadNotWritable;
  if (!write.index_range.isEmpty() || write.value.status != Status::kGood) return Status::kBadWriteNotSupported;
  const Variant& value = write.value.value;
  if (value.type() != node->value.value.type()) return Status::kBadTypeMismatch;
  if (value.encoded.size() > kMostValueBytes) return Status::kBadOutOfRange;
  node->value = {value, Status::kGood, write.value.source_time != DateTime{} ? write.value.source_time : space.Now()};
  return Status::kGood;
}

}  // namespace

Decoder& operator>>(Decoder& in, ReadValueId& id) {
  in >> id.node >> id.attribute;
  id.has_index_range = !in.Read<QByteArray>().isEmpty();
  const QString encoding = in.Read<QualifiedName>().name;
  id.has_other_encoding = !encoding.isEmpty() && encoding != u"Default Binary";
  return in;
}

Timestamps ReadTimestamps(Decoder& in) {
  const auto wanted = in.Read<Timestamps>();
  if (wanted < Timestamps::kSource || wanted > Timestamps::kNeither) {
    throw ServiceFault{Status::kBadTimestampsToReturnInvalid};
  }
  return wanted;
}

DataValue ReadAttribute(const AddressSpace& space, const ReadValueId& id) {
  return ReadAttribute(space, space.Find(id.node), id);
}

DataValue ReadAttribute(const AddressSpace& space, const Node* node, const ReadValueId& id) {
  if (!node) return {.status = Status::kBadNodeIdUnknown};
  if (id.has_index_range) return {.status = Status::kBadIndexRangeNoData};
  if (id.has_other_encoding) return {.status = Status::kBadDataEncodingUnsupported};
  if (id.attribute == Attribute::kValue && node->node_class == NodeClass::kVariable) return space.ValueOf(*node);
  const std::optional<Variant> value = Describe(*node, id.attribute);
  return value ? DataValue{*value} : DataValue{.status = Status::kBadAttributeIdInvalid};
}

DataValue WithTimestamps(DataValue value, Timestamps wanted, DateTime now) {
  if (wanted == Timestamps::kServer || wanted == Timestamps::kNeither) value.source_time = {};
  if (wanted == Timestamps::kServer || wanted == Timestamps::kBoth) value.server_time = now;
  return value;
}

void Read(const AddressSpace& space, Decoder& in, Encoder& out) {
  if (const auto oldest_ms = in.Read<double>(); !(oldest_ms >= 0)) throw ServiceFault{Status::kBadMaxAgeInvalid};
  const Timestamps wanted = ReadTimestamps(in);
  const DateTime now = space.Now();
  AnswerEach(in.Operations<ReadValueId>(), out,
             [&](const ReadValueId& id) { out << WithTimestamps(ReadAttribute(space, id), wanted, now); });
}

void Write(AddressSpace& space, Decoder& in, Encoder& out) {
  AnswerEach(in.Operations<WriteValue>(), out, [&](const WriteValue& write) { out << WriteOne(space, write); });
}

}  // namespace qelora::ua
