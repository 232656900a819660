#include "devices/devhub/model/factory.h"

namespace qelora::devhub {
namespace {

Kind ParentKind(Kind kind) {
  return kind == Kind::kRoot || kind == Kind::kGroup ? kind : static_cast<Kind>(static_cast<int>(kind) - 1);
}

}  // namespace

std::shared_ptr<object> factory::get(const QString& key, Kind kind, const Init& init) {
  if (auto known = find(key)) return known;
  const qsizetype parent_end = key.lastIndexOf(';');
  object& parent = parent_end < 0 ? root_ : *get(key.left(parent_end), ParentKind(kind), init);
  auto node = std::make_shared<object>(kind, key, &parent);
  parent.children.emplace(key, node);
  parent.mark_changed(true);
  objects_.insert(key, node);
  init(*node);
  emit added(node.get());
  return node;
}

void factory::Register(const QString& key, Kind kind, const Init& attach) {
  std::shared_ptr<object> node = find(key);
  if (node) {
    attach(*node);
  } else {
    node = get(key, kind, attach);
  }
  node->mark_present(true);
}

void factory::sweep() {
  std::vector<std::shared_ptr<object>> unseen;
  for (const auto& node : std::as_const(objects_)) {
    if (!node->present) unseen.push_back(node);
  }
  for (const auto& node : unseen) {
    emit removed(node.get());
    for (const auto& [_, child] : node->children) child->parent = nullptr;
    if (object* const parent = std::exchange(node->parent, nullptr)) {
      parent->mark_changed(true);
      parent->children.erase(node->key);
    }
    objects_.remove(node->key);
  }
}

}  // namespace qelora::devhub
