#pragma once

#include <QHash>
#include <QObject>
#include <functional>
#include <memory>

#include "devices/devhub/model/object.h"

namespace qelora::devhub {

/// Holds all nodes of the tree under their keys. It belongs to the window's thread.
class factory : public QObject {
  Q_OBJECT

 public:
  using Init = std::function<void(object&)>;

  object& root() { return root_; }
  const object& root() const { return root_; }

  /// The node with this key. One that is missing is made, after its missing ancestors, which are of the kinds before
  /// its own. `init` gets each new node before `added` tells of it.
  std::shared_ptr<object> get(const QString& key, Kind kind, const Init& init);
  std::shared_ptr<object> find(const QString& key) const { return objects_.value(key); }
  bool contains(const QString& key) const { return objects_.contains(key); }

  /// What a crawler does with each thing that it finds: the node is there, present, and has been through `attach`.
  void Register(const QString& key, Kind kind, const Init& attach);

  /// Removes every node that is not marked present.
  void sweep();

 signals:
  void added(qelora::devhub::object* node);
  /// The node is still in the tree, but its parent may have gone before it.
  void removed(qelora::devhub::object* node);

 private:
  object root_{Kind::kRoot, {}, nullptr};
  QHash<QString, std::shared_ptr<object>> objects_;
};

}  // namespace qelora::devhub
