#pragma once

#include <QHash>
#include <QTimer>
#include <list>
#include <memory>
#include <optional>

#include "gateways/opcgate/poller.h"
#include "gateways/opcgate/ua/server.h"

namespace qelora::opcgate {

inline constexpr char kServerName[] = "Qel.OPC";

/// A node or a tag.
struct tagTree {
  QString path;
  /// Of a tag, only the protocol is set: that of its node.
  NodeSettings node;
  std::optional<TagSettings> tag;
  /// In the order in which they were added.
  std::list<tagTree> children;
  /// Of an RTU node.
  std::unique_ptr<Poller> connection;

  QString Name() const { return ua::NameOf(path); }
  /// Whether its port is missing or taken.
  bool AwaitsPort() const { return connection && !connection->HasPort(); }
};

/// The tree of nodes and tags, with the server that offers it and all that gives the tags their values. Items are named
/// by their whole path; that of the root is empty.
class TagModel {
 public:
  /// When it cannot listen there, nothing can be added.
  TagModel(const QHostAddress& address, std::uint16_t port);

  /// 0 without a server.
  std::uint16_t Port() const { return server_ ? server_->port() : 0; }

  /// A Modbus TCP node is always refused.
  Result AddNode(const QString& parent, const QString& name, const NodeSettings& settings,
                 MissingPort missing_port = MissingPort::kFails);
  Result AddTag(const QString& parent, const QString& name, const TagSettings& settings);
  /// With all that lies below. False when there is no such item.
  bool DeleteItem(const QString& path);
  Result Rename(const QString& path, const QString& new_name);

  const tagTree& root() const { return root_; }
  /// Null when there is none.
  const tagTree* Find(const QString& path) const { return items_.value(path); }
  /// A tag's value while that is good, and else its quality.
  QString ValueOrQualityText(const QString& path) const;

 private:
  Result CheckPlace(const QString& parent, const QString& name) const;
  tagTree& Append(const QString& parent, const QString& name);
  void Index(tagTree& item, const QString& path);
  void Unindex(const tagTree& item);
  /// Tells the connections and the simulation which tags there are now.
  void Replan();
  void Simulate();

  ua::AddressSpace space_;
  std::unique_ptr<ua::Server> server_;
  tagTree root_;
  QHash<QString, tagTree*> items_;
  std::vector<std::pair<ua::NodeHandle, TagType>> simulated_;
  QTimer simulation_;
  /// One plan serves all the tags that are added in a row.
  QTimer replanning_;
};

}  // namespace qelora::opcgate
