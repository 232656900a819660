#include "sync/clockview/time_tree.h"

#include <QStringList>
#include <algorithm>
#include <utility>

namespace qelora::clockview {
namespace {

constexpr int kGroupLevels = 3;

QStringList PathOf(const QString& group) {
  QStringList parts = group.split(';', Qt::SkipEmptyParts);
  if (parts.isEmpty()) parts << "Безымянный";
  while (parts.size() < kGroupLevels) parts.prepend(kOwnComputer);
  return parts.last(kGroupLevels);
}

Node& FindOrAppend(std::vector<Node>& nodes, Level level, const QString& name) {
  const auto found = std::ranges::find(nodes, name, &Node::name);
  return found != nodes.end() ? *found : nodes.emplace_back(Node{.level = level, .name = name});
}

/// A group of two parts that begins with the name of another server belongs to that one.
void MoveComputersToTheirServers(std::vector<Node>& servers) {
  if (servers.empty() || servers.front().name != kOwnComputer) return;
  for (Node& computer : std::exchange(servers.front().children, {})) {
    const auto namesake = std::ranges::find(servers.begin() + 1, servers.end(), computer.name, &Node::name);
    if (namesake == servers.end()) {
      servers.front().children.push_back(std::move(computer));
    } else {
      namesake->children.insert(namesake->children.begin(), std::move(computer));
    }
  }
}

void TakeFirstChannels(std::vector<Node>& nodes) {
  for (Node& node : nodes) {
    if (node.children.empty()) continue;
    TakeFirstChannels(node.children);
    node.channel = node.children.front().channel;
    node.type = node.children.front().type;
  }
}

void KeepExpansion(std::vector<Node>& nodes, const std::vector<Node>& previous) {
  for (Node& node : nodes) {
    if (node.level == Level::kChannel) return;
    const auto namesake = std::ranges::find(previous, node.name, &Node::name);
    if (namesake == previous.end()) continue;
    node.expanded = namesake->expanded;
    KeepExpansion(node.children, namesake->children);
  }
}

void AppendRows(std::vector<Node>& nodes, int depth, std::vector<Row>& rows) {
  for (Node& node : nodes) {
    rows.push_back({&node, depth});
    if (node.expanded) AppendRows(node.children, depth + 1, rows);
  }
}

/// Whether `chosen` is among the nodes or below them.
bool SelectAmong(std::vector<Node>& nodes, const Node* chosen) {
  bool found = false;
  for (Node& node : nodes) {
    node.selected = SelectAmong(node.children, chosen) || &node == chosen;
    found |= node.selected;
  }
  return found;
}

}  // namespace

void TimeTree::Build(std::span<const ListedChannel> channels) {
  const std::vector<Node> previous = std::exchange(servers_, {});
  for (int index = 0; const auto& [name, group, type] : channels) {
    const QStringList path = PathOf(group);
    std::vector<Node>* nodes = &servers_;
    for (int level = 0; level < kGroupLevels; ++level)
      nodes = &FindOrAppend(*nodes, Level{level}, path[level]).children;
    nodes->push_back({.level = Level::kChannel, .name = name, .channel = index++, .type = type});
  }
  MoveComputersToTheirServers(servers_);
  TakeFirstChannels(servers_);
  KeepExpansion(servers_, previous);
}

std::vector<Row> TimeTree::Rows() {
  const bool is_alone = servers_.size() == 1 && servers_.front().name == kOwnComputer;
  std::vector<Row> rows;
  AppendRows(is_alone ? servers_.front().children : servers_, 0, rows);
  return rows;
}

void TimeTree::Select(const Node* node) {
  SelectAmong(servers_, node);
}

QString FormatElapsed(double seconds) {
  constexpr double kLongestS = 1e15;
  const auto tenths = static_cast<long long>(seconds > 0 ? std::min(seconds, kLongestS) * 10 : 0);
  const long long minutes = tenths / 600, hours = minutes / 60, days = hours / 24;
  QString text = QString::asprintf("%02lld.%lld", tenths / 10 % 60, tenths % 10);
  if (minutes > 0) text.prepend(QString::asprintf("%02lld:", minutes % 60));
  if (hours > 0) text.prepend(QString::asprintf("%02lld:", hours % 24));
  if (days > 0) text.prepend(QString::number(days) + '/');
  return text;
}

}  // namespace qelora::clockview
