#include "gateways/opcgate/ua/address_space.h"

#include <utility>

#include "gateways/opcgate/ua/standard_nodes.h"

namespace qelora::ua {
namespace {

NodeId IdOfPath(const QString& path) {
  return {kOwnSpace, NodeId::Kind::kString, 0, path.toUtf8()};
}

template <typename Visit>
void ForEachChild(const Node& node, Visit visit) {
  for (auto child = node.references.lower_bound(Node::kFirstSerial); child != node.references.end(); ++child) {
    visit(*child->second.target);
  }
}

}  // namespace

QString NameOf(const QString& path) {
  return path.sliced(path.lastIndexOf(kDelimiter) + 1);
}

QString ParentOf(const QString& path) {
  return path.first(std::max<qsizetype>(path.lastIndexOf(kDelimiter), 0));
}

QString JoinPath(const QString& parent, const QString& name) {
  return parent.isEmpty() ? name : parent + kDelimiter + name;
}

NodeHandle::NodeHandle(const QString& path) : id_(IdOfPath(path)) {}

AddressSpace::AddressSpace(Identity identity, const platform::Clock& clock)
    : identity_(std::move(identity)), clock_(clock) {
  AddStandardNodes();
  DescribeServer();
}

void AddressSpace::AddBranch(const QString& path) {
  const auto lock = Lock();
  AddItem(path, NodeClass::kObject, id::kFolderType);
}

void AddressSpace::AddLeaf(const QString& path, const Variant& value, Status status, Access access) {
  const auto lock = Lock();
  Node& leaf = AddItem(path, NodeClass::kVariable, id::kBaseDataVariableType);
  leaf.value = {value, status, Now()};
  leaf.data_type = NodeId::Standard(static_cast<std::uint32_t>(value.type()));
  leaf.access = access;
}

void AddressSpace::Remove(const QString& path) {
  const auto lock = Lock();
  const Node* node = FindPath(path);
  if (!node) return;
  node->parent->references.erase(node->serial);
  Forget(*node);
}

void AddressSpace::Rename(const QString& path, const QString& new_path) {
  const auto lock = Lock();
  if (Node* node = FindPath(path)) Move(*node, new_path);
}

std::optional<DataValue> AddressSpace::Value(const QString& path) const {
  const auto lock = Lock();
  const Node* node = FindPath(path);
  return node && node->node_class == NodeClass::kVariable ? std::optional(node->value) : std::nullopt;
}

void AddressSpace::SetValue(const QString& path, const Variant& value) {
  NodeHandle leaf(path);
  SetValue(leaf, value);
}

void AddressSpace::SetValue(NodeHandle& leaf, const Variant& value) {
  const auto lock = Lock();
  Node* node = Find(leaf);
  if (node && node->value.value.type() == value.type()) node->value = {value, Status::kGood, Now()};
}

void AddressSpace::SetStatus(const QString& path, Status status) {
  const auto lock = Lock();
  Node* node = FindPath(path);
  if (node && node->value.status != status) node->value = {node->value.value, status, Now()};
}

Node* AddressSpace::Find(NodeHandle& handle) const {
  if (std::exchange(handle.revision_, revision_) != revision_) handle.node_ = Find(handle.id_);
  return handle.node_;
}

Node* AddressSpace::FindChild(const Node& parent, const QString& name) const {
  Node* child = FindPath(JoinPath(QString::fromUtf8(parent.id.bytes), name));
  return child && child->parent == &parent ? child : nullptr;
}

Node* AddressSpace::FindPath(const QString& path) const {
  return Find(IdOfPath(path));
}

Node& AddressSpace::AddItem(const QString& path, NodeClass node_class, std::uint32_t type_definition) {
  Node& node = *(nodes_[IdOfPath(path)] = std::make_shared<Node>());
  ++revision_;
  node.id = IdOfPath(path);
  node.node_class = node_class;
  node.name = {kOwnSpace, NameOf(path)};
  node.serial = next_serial_++;
  node.parent = path.contains(kDelimiter) ? FindPath(ParentOf(path)) : &Standard(id::kObjects);
  node.parent->references[node.serial] = {&Standard(id::kOrganizes), true, &node};
  node.references[0] = {&Standard(id::kOrganizes), false, node.parent};
  SetTypeDefinition(node, type_definition);
  return node;
}

void AddressSpace::SetTypeDefinition(Node& node, std::uint32_t type) const {
  node.type_definition = &Standard(type);
  node.references.emplace(node.references.size(), Reference{&Standard(id::kHasTypeDefinition), true, &Standard(type)});
}

void AddressSpace::Forget(const Node& node) {
  ForEachChild(node, [this](const Node& child) { Forget(child); });
  nodes_.remove(NodeId(node.id));
  ++revision_;
}

void AddressSpace::Move(Node& node, const QString& path) {
  ForEachChild(node, [&](Node& child) { Move(child, JoinPath(path, child.name.name)); });
  const std::shared_ptr<Node> owner = nodes_.take(node.id);
  node.id = IdOfPath(path);
  node.name.name = NameOf(path);
  nodes_[node.id] = owner;
  ++revision_;
}

}  // namespace qelora::ua
