#include "gateways/opcgate/tag_model.h"

#include <algorithm>
#include <utility>

namespace qelora::opcgate {
namespace {

constexpr std::chrono::milliseconds kSimulationPeriod{100};
/// It also bounds the depth of the tree.
constexpr qsizetype kLongestPath = 1024;

ua::Identity ServerIdentity() {
  return {.uri = "urn:Qel.OPC",
          .name = kServerName,
          .product = "OPC server from Qel",
          .manufacturer = "Qelvor",
          .version = "1.0"};
}

/// A dot would part the path, and the others would break a line of the configuration file.
bool IsValidName(const QString& name) {
  return !name.isEmpty() &&
         std::ranges::none_of(name, [](QChar c) { return c == ua::kDelimiter || c == '"' || c < ' '; });
}

qsizetype LongestPath(const tagTree& item) {
  qsizetype longest = item.path.size();
  for (const tagTree& child : item.children) longest = std::max(longest, LongestPath(child));
  return longest;
}

ua::Access AccessTo(const TagSettings& tag, const NodeSettings& node) {
  if (!tag.IsWritable()) return ua::Access::kReadOnly;
  // Nothing is ever written to a device, and the next poll would undo the write.
  return node.protocol == Protocol::kRtu && !node.simulate ? ua::Access::kWithheld : ua::Access::kReadWrite;
}

}  // namespace

TagModel::TagModel(const QHostAddress& address, std::uint16_t port)
    : space_(ServerIdentity()), server_(ua::Server::Listen(space_, address, port)) {
  root_.node.protocol = Protocol::kNone;
  items_[{}] = &root_;
  simulation_.setTimerType(Qt::PreciseTimer);
  simulation_.setInterval(kSimulationPeriod);
  simulation_.callOnTimeout([this] { Simulate(); });
  replanning_.setSingleShot(true);
  replanning_.callOnTimeout([this] { Replan(); });
}

Result TagModel::AddNode(const QString& parent, const QString& name, const NodeSettings& settings,
                         MissingPort missing_port) {
  if (const Result result = CheckPlace(parent, name); result != Result::kDone) return result;
  std::unique_ptr<Poller> connection;
  if (settings.protocol == Protocol::kRtu && std::in_range<std::uint8_t>(settings.slave)) {
    connection = Poller::Open(settings, space_, missing_port);
  }
  if (!connection && settings.protocol != Protocol::kEmpty) return Result::kFailed;

  tagTree& node = Append(parent, name);
  node.node = connection ? settings : NodeSettings{.simulate = settings.simulate};
  node.connection = std::move(connection);
  space_.AddBranch(node.path);
  return Result::kDone;
}

Result TagModel::AddTag(const QString& parent, const QString& name, const TagSettings& settings) {
  if (const Result result = CheckPlace(parent, name); result != Result::kDone) return result;
  if (!IsKnown(settings.type)) return Result::kUnauthorizedType;
  if (!std::in_range<std::uint16_t>(settings.address) || settings.object_type < ObjectType::kNone ||
      settings.object_type > ObjectType::kInputRegister) {
    return Result::kFailed;
  }

  const NodeSettings& node = Find(parent)->node;
  tagTree& item = Append(parent, name);
  item.node.protocol = node.protocol;
  item.tag = settings;
  const bool is_good = settings.quality == Quality::kGood || node.simulate;
  space_.AddLeaf(item.path, InitialValue(settings), is_good ? ua::Status::kGood : ua::Status::kUncertainInitialValue,
                 AccessTo(settings, node));
  if (!replanning_.isActive()) replanning_.start();
  return Result::kDone;
}

bool TagModel::DeleteItem(const QString& path) {
  const tagTree* item = Find(path);
  if (!item || item == &root_) return false;
  space_.Remove(path);
  Unindex(*item);
  items_[ua::ParentOf(path)]->children.remove_if([item](const tagTree& child) { return &child == item; });
  Replan();
  return true;
}

Result TagModel::Rename(const QString& path, const QString& new_name) {
  tagTree* item = items_.value(path);
  if (!item || item == &root_) return Result::kFailed;
  const QString parent = ua::ParentOf(path);
  if (const Result result = CheckPlace(parent, new_name); result != Result::kDone) return result;
  if (LongestPath(*item) - item->Name().size() + new_name.size() > kLongestPath) return Result::kInvalidName;

  const QString new_path = ua::JoinPath(parent, new_name);
  space_.Rename(path, new_path);
  Unindex(*item);
  Index(*item, new_path);
  Replan();
  return Result::kDone;
}

QString TagModel::ValueOrQualityText(const QString& path) const {
  const std::optional<ua::DataValue> value = space_.Value(path);
  if (!value) return {};
  return value->status == ua::Status::kGood ? ValueText(value->value) : QualityText(value->status);
}

Result TagModel::CheckPlace(const QString& parent, const QString& name) const {
  const QString path = ua::JoinPath(parent, name);
  if (!server_) return Result::kNoServer;
  if (!IsValidName(name) || path.size() > kLongestPath) return Result::kInvalidName;
  if (!Find(parent) || Find(parent)->tag) return Result::kInvalidParent;
  return Find(path) ? Result::kExists : Result::kDone;
}

tagTree& TagModel::Append(const QString& parent, const QString& name) {
  tagTree& item = items_[parent]->children.emplace_back();
  Index(item, ua::JoinPath(parent, name));
  return item;
}

void TagModel::Index(tagTree& item, const QString& path) {
  item.path = path;
  items_[path] = &item;
  for (tagTree& child : item.children) Index(child, ua::JoinPath(path, child.Name()));
}

void TagModel::Unindex(const tagTree& item) {
  items_.remove(item.path);
  for (const tagTree& child : item.children) Unindex(child);
}

void TagModel::Replan() {
  simulated_.clear();
  for (const tagTree* item : std::as_const(items_)) {
    std::vector<PolledTag> polled;
    for (const tagTree& child : item->children) {
      if (child.tag && item->node.simulate) simulated_.emplace_back(child.path, child.tag->type);
      if (child.tag && item->connection) polled.push_back({child.path, *child.tag});
    }
    if (item->connection) item->connection->SetTags(polled);
  }
  simulated_.empty() ? simulation_.stop() : simulation_.start();
}

void TagModel::Simulate() {
  for (auto& [leaf, type] : simulated_) space_.SetValue(leaf, SimulatedValue(type));
}

}  // namespace qelora::opcgate
