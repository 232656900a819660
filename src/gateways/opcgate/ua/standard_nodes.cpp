// The nodes that every client expects: the folders at the top, the types that our nodes name, and the server's own.

#include "gateways/opcgate/ua/standard_nodes.h"

#include "gateways/opcgate/ua/address_space.h"

namespace qelora::ua {
namespace {

constexpr std::uint32_t kHasSubtype = 45;
constexpr std::uint32_t kHasProperty = 46;
constexpr std::uint32_t kHasComponent = 47;
constexpr std::uint32_t kPropertyType = 68;
constexpr std::uint32_t kBaseDataType = 24;
constexpr std::uint32_t kString = 12;
constexpr std::uint32_t kUtcTime = 294;

enum ServerNode : std::uint32_t {
  kServer = 2253,
  kServerArray,
  kNamespaceArray,
  kServerStatus,
  kStartTime,
  kCurrentTime,
  kState,
  kBuildInfo,
  kProductName,
  kProductUri,
  kManufacturerName,
  kSoftwareVersion,
  kBuildNumber,
  kBuildDate,
  kSecondsTillShutdown = 2992,
  kShutdownReason,
};

constexpr std::uint32_t kBuildInfoEncoding = 340;
constexpr std::uint32_t kServerStatusEncoding = 864;
constexpr std::int32_t kRunning = 0;

struct StandardNode {
  std::uint32_t number;
  const char* name;
  NodeClass node_class;
  std::uint32_t parent;
  std::uint32_t reference;
  std::uint32_t type_definition = 0;
  std::uint32_t data_type = kBaseDataType;
  bool is_abstract = false;
};

constexpr StandardNode Folder(std::uint32_t number, const char* name, std::uint32_t parent) {
  return {number, name, NodeClass::kObject, parent, id::kOrganizes, id::kFolderType};
}

constexpr StandardNode RootType(NodeClass kind, std::uint32_t number, const char* name, std::uint32_t folder) {
  return {number, name, kind, folder, id::kOrganizes, 0, kBaseDataType, kind != NodeClass::kObjectType};
}

constexpr StandardNode Subtype(NodeClass kind, std::uint32_t number, const char* name, std::uint32_t supertype,
                               bool is_abstract = false) {
  return {number, name, kind, supertype, kHasSubtype, 0, kBaseDataType, is_abstract};
}

constexpr StandardNode Component(std::uint32_t number, const char* name, std::uint32_t parent, std::uint32_t data_type,
                                 std::uint32_t type_definition = id::kBaseDataVariableType) {
  return {number, name, NodeClass::kVariable, parent, kHasComponent, type_definition, data_type};
}

constexpr bool kAbstract = true;

constexpr StandardNode kStandardNodes[] = {
    Folder(84, "Root", 0),
    Folder(id::kObjects, "Objects", 84),
    Folder(86, "Types", 84),
    Folder(87, "Views", 84),
    Folder(88, "ObjectTypes", 86),
    Folder(89, "VariableTypes", 86),
    Folder(90, "DataTypes", 86),
    Folder(91, "ReferenceTypes", 86),

    RootType(NodeClass::kObjectType, 58, "BaseObjectType", 88),
    Subtype(NodeClass::kObjectType, id::kFolderType, "FolderType", 58),
    Subtype(NodeClass::kObjectType, 2004, "ServerType", 58),

    RootType(NodeClass::kVariableType, 62, "BaseVariableType", 89),
    Subtype(NodeClass::kVariableType, id::kBaseDataVariableType, "BaseDataVariableType", 62),
    Subtype(NodeClass::kVariableType, kPropertyType, "PropertyType", 62),
    Subtype(NodeClass::kVariableType, 2138, "ServerStatusType", id::kBaseDataVariableType),
    Subtype(NodeClass::kVariableType, 3051, "BuildInfoType", id::kBaseDataVariableType),

    RootType(NodeClass::kDataType, kBaseDataType, "BaseDataType", 90),
    Subtype(NodeClass::kDataType, 26, "Number", kBaseDataType, kAbstract),
    Subtype(NodeClass::kDataType, 27, "Integer", 26, kAbstract),
    Subtype(NodeClass::kDataType, 2, "SByte", 27),
    Subtype(NodeClass::kDataType, 6, "Int32", 27),
    Subtype(NodeClass::kDataType, 28, "UInteger", 26, kAbstract),
    Subtype(NodeClass::kDataType, 7, "UInt32", 28),
    Subtype(NodeClass::kDataType, 10, "Float", 26),
    Subtype(NodeClass::kDataType, kString, "String", kBaseDataType),
    Subtype(NodeClass::kDataType, 13, "DateTime", kBaseDataType),
    Subtype(NodeClass::kDataType, kUtcTime, "UtcTime", 13),
    Subtype(NodeClass::kDataType, 21, "LocalizedText", kBaseDataType),
    Subtype(NodeClass::kDataType, 22, "Structure", kBaseDataType, kAbstract),
    Subtype(NodeClass::kDataType, 338, "BuildInfo", 22),
    Subtype(NodeClass::kDataType, 862, "ServerStatusDataType", 22),
    Subtype(NodeClass::kDataType, 29, "Enumeration", kBaseDataType, kAbstract),
    Subtype(NodeClass::kDataType, 852, "ServerState", 29),

    RootType(NodeClass::kReferenceType, id::kReferences, "References", 91),
    Subtype(NodeClass::kReferenceType, 32, "NonHierarchicalReferences", id::kReferences, kAbstract),
    Subtype(NodeClass::kReferenceType, id::kHasTypeDefinition, "HasTypeDefinition", 32),
    Subtype(NodeClass::kReferenceType, 33, "HierarchicalReferences", id::kReferences, kAbstract),
    Subtype(NodeClass::kReferenceType, id::kOrganizes, "Organizes", 33),
    Subtype(NodeClass::kReferenceType, 34, "HasChild", 33, kAbstract),
    Subtype(NodeClass::kReferenceType, kHasSubtype, "HasSubtype", 34),
    Subtype(NodeClass::kReferenceType, 44, "Aggregates", 34, kAbstract),
    Subtype(NodeClass::kReferenceType, kHasProperty, "HasProperty", 44),
    Subtype(NodeClass::kReferenceType, kHasComponent, "HasComponent", 44),

    {kServer, "Server", NodeClass::kObject, id::kObjects, id::kOrganizes, 2004},
    {kServerArray, "ServerArray", NodeClass::kVariable, kServer, kHasProperty, kPropertyType, kString},
    {kNamespaceArray, "NamespaceArray", NodeClass::kVariable, kServer, kHasProperty, kPropertyType, kString},
    Component(kServerStatus, "ServerStatus", kServer, 862, 2138),
    Component(kStartTime, "StartTime", kServerStatus, kUtcTime),
    Component(kCurrentTime, "CurrentTime", kServerStatus, kUtcTime),
    Component(kState, "State", kServerStatus, 852),
    Component(kBuildInfo, "BuildInfo", kServerStatus, 338, 3051),
    Component(kProductUri, "ProductUri", kBuildInfo, kString),
    Component(kManufacturerName, "ManufacturerName", kBuildInfo, kString),
    Component(kProductName, "ProductName", kBuildInfo, kString),
    Component(kSoftwareVersion, "SoftwareVersion", kBuildInfo, kString),
    Component(kBuildNumber, "BuildNumber", kBuildInfo, kString),
    Component(kBuildDate, "BuildDate", kBuildInfo, kUtcTime),
    Component(kSecondsTillShutdown, "SecondsTillShutdown", kServerStatus, 7),
    Component(kShutdownReason, "ShutdownReason", kServerStatus, 21),
};

QByteArray BuildInfoOf(const Identity& identity) {
  Encoder out;
  out << identity.uri << identity.manufacturer << identity.product << identity.version;
  return (out << identity.version << DateTime{}).bytes();
}

Variant Structure(std::uint32_t encoding, const QByteArray& body) {
  return Variant::Of(Type::kExtensionObject, ExtensionObject{NodeId::Standard(encoding), body});
}

}  // namespace

void AddressSpace::AddStandardNodes() {
  for (const StandardNode& row : kStandardNodes) {
    Node& node = *(nodes_[NodeId::Standard(row.number)] = std::make_shared<Node>());
    node.id = NodeId::Standard(row.number);
    node.node_class = row.node_class;
    node.name = {0, row.name};
    node.is_abstract = row.is_abstract;
    node.data_type = NodeId::Standard(row.data_type);
  }
  for (const StandardNode& row : kStandardNodes) {
    Node& node = Standard(row.number);
    if (row.type_definition != 0) SetTypeDefinition(node, row.type_definition);
    if (row.parent == 0) continue;
    node.parent = &Standard(row.parent);
    node.parent->references.emplace(node.parent->references.size(), Reference{&Standard(row.reference), true, &node});
    node.references.emplace(node.references.size(), Reference{&Standard(row.reference), false, node.parent});
  }
}

void AddressSpace::DescribeServer() {
  const auto text = [](const QString& value) { return Variant::Of(Type::kString, value); };
  const std::pair<ServerNode, Variant> values[] = {
      {kServerArray, Variant::OfTexts({identity_.uri})},
      {kNamespaceArray, Variant::OfTexts({"http://opcfoundation.org/UA/", identity_.uri})},
      {kStartTime, Variant::Of(Type::kDateTime, start_time_)},
      {kState, Variant::Of(Type::kInt32, kRunning)},
      {kBuildInfo, Structure(kBuildInfoEncoding, BuildInfoOf(identity_))},
      {kProductUri, text(identity_.uri)},
      {kManufacturerName, text(identity_.manufacturer)},
      {kProductName, text(identity_.product)},
      {kSoftwareVersion, text(identity_.version)},
      {kBuildNumber, text(identity_.version)},
      {kBuildDate, Variant::Of(Type::kDateTime, DateTime{})},
      {kSecondsTillShutdown, Variant::Of(Type::kUInt32, std::uint32_t{0})},
      {kShutdownReason, Variant::Of(Type::kLocalizedText, LocalizedText{})},
  };
  for (const auto& [number, value] : values) Standard(number).value = {value, Status::kGood, start_time_};
  Standard(kServerArray).value_rank = Standard(kNamespaceArray).value_rank = 1;
}

DataValue AddressSpace::ValueOf(const Node& node) const {
  if (node.id.number != kCurrentTime && node.id.number != kServerStatus) return node.value;
  const DateTime now = Now();
  if (node.id.number == kCurrentTime) return {Variant::Of(Type::kDateTime, now), Status::kGood, now};
  Encoder status;
  (status << start_time_ << now << kRunning).Raw(BuildInfoOf(identity_)) << std::uint32_t{0} << LocalizedText{};
  return {Structure(kServerStatusEncoding, status.bytes()), Status::kGood, now};
}

}  // namespace qelora::ua
