#pragma once

#include <QHash>
#include <map>
#include <memory>
#include <mutex>
#include <optional>

#include "gateways/opcgate/ua/encoding.h"
#include "platform/clock.h"

namespace qelora::ua {

/// The namespace of the branches and leaves.
inline constexpr std::uint16_t kOwnSpace = 1;
/// Joins the names of a path.
inline constexpr char kDelimiter = '.';

/// What the server says of itself.
struct Identity {
  QString uri;  ///< Of the application, and of `kOwnSpace`.
  QString name;
  QString product;
  QString manufacturer;
  QString version;
};

enum class NodeClass : std::int32_t {
  kObject = 1,
  kVariable = 2,
  kObjectType = 8,
  kVariableType = 16,
  kReferenceType = 32,
  kDataType = 64,
};

enum class Access {
  kReadOnly,
  kReadWrite,
  kWithheld,  ///< Writable by its nature, but not by this server's users.
};

struct Node;

struct Reference {
  const Node* type;
  bool is_forward;
  Node* target;
};

struct Node {
  /// The keys of `references` from here on are the serial numbers of the branches and leaves below the node.
  static constexpr std::uint64_t kFirstSerial = 1 << 16;

  NodeId id;
  NodeClass node_class = NodeClass::kObject;
  QualifiedName name;
  /// For a type, its supertype.
  Node* parent = nullptr;
  const Node* type_definition = nullptr;
  /// A key names its reference for good, so that browsing can go on where it stopped, whatever was removed since.
  std::map<std::uint64_t, Reference> references;
  std::uint64_t serial = 0;
  bool is_abstract = false;

  // Of a variable.
  DataValue value;
  NodeId data_type;
  std::int32_t value_rank = -1;
  Access access = Access::kReadOnly;

  bool IsSubtypeOf(const Node& type) const { return this == &type || (parent && parent->IsSubtypeOf(type)); }
};

/// For a node that is wanted many times a second: it is looked up again only after nodes have come, gone or moved.
class NodeHandle {
 public:
  explicit NodeHandle(NodeId id) : id_(std::move(id)) {}
  /// Of a branch or a leaf.
  explicit NodeHandle(const QString& path);

 private:
  friend class AddressSpace;

  NodeId id_;
  Node* node_ = nullptr;
  std::uint64_t revision_ = 0;
};

/// The standard's own nodes, and below Objects a tree of branches (folders) and leaves (variables), each named by its
/// whole path. Any thread may use it.
class AddressSpace {
 public:
  explicit AddressSpace(Identity identity, const platform::Clock& clock = platform::SystemClock());

  /// The path must be free, and lie in a branch or at the top.
  void AddBranch(const QString& path);
  /// Its type is that of the value, for good.
  void AddLeaf(const QString& path, const Variant& value, Status status, Access access);
  /// With all that lies below it.
  void Remove(const QString& path);
  /// The new path must be free and differ only in its last name. What lies below moves along.
  void Rename(const QString& path, const QString& new_path);

  /// Empty when there is no such leaf.
  std::optional<DataValue> Value(const QString& path) const;
  /// Makes it good, with the present time. Nothing happens without such a leaf of the value's type.
  void SetValue(const QString& path, const Variant& value);
  void SetValue(NodeHandle& leaf, const Variant& value);
  void SetStatus(const QString& path, Status status);

  // For the services, which hold the lock while they look at nodes.

  [[nodiscard]] std::unique_lock<std::recursive_mutex> Lock() const { return std::unique_lock(mutex_); }
  Node* Find(const NodeId& id) const { return nodes_.value(id).get(); }
  Node* Find(NodeHandle& handle) const;
  /// The branch or leaf of that name right below a node.
  Node* FindChild(const Node& parent, const QString& name) const;
  /// Of a variable.
  DataValue ValueOf(const Node& node) const;
  DateTime Now() const { return ToDateTime(clock_.WallNow()); }
  const Identity& identity() const { return identity_; }

 private:
  Node* FindPath(const QString& path) const;
  Node& Standard(std::uint32_t number) const { return *Find(NodeId::Standard(number)); }
  Node& AddItem(const QString& path, NodeClass node_class, std::uint32_t type_definition);
  void SetTypeDefinition(Node& node, std::uint32_t type) const;
  void Forget(const Node& node);
  void Move(Node& node, const QString& path);

  // standard_nodes.cpp
  void AddStandardNodes();
  void DescribeServer();

  const Identity identity_;
  const platform::Clock& clock_;
  const DateTime start_time_ = Now();
  mutable std::recursive_mutex mutex_;
  QHash<NodeId, std::shared_ptr<Node>> nodes_;
  std::uint64_t next_serial_ = Node::kFirstSerial;
  /// Counts the changes of `nodes_`.
  std::uint64_t revision_ = 1;
};

/// The last name of a path, and all before it.
QString NameOf(const QString& path);
QString ParentOf(const QString& path);
/// `parent` is empty for the top.
QString JoinPath(const QString& parent, const QString& name);

}  // namespace qelora::ua
