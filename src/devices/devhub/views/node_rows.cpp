#include "devices/devhub/views/node_rows.h"

#include "devices/devhub/converter/channel.h"
#include "devices/devhub/views/pictures.h"

namespace qelora::devhub {
namespace {

constexpr std::chrono::milliseconds kBlinkPeriod{500};

class NodeItem : public QTreeWidgetItem {
 public:
  explicit NodeItem(const object* node) : node(node) {}

  const object* const node;
};

const object* NodeOf(const QTreeWidgetItem* item) {
  return item ? static_cast<const NodeItem*>(item)->node : nullptr;
}

/// Whether `a` belongs after `b`. All but inputs stay in the order in which they came.
bool CompareSiblings(const object& a, const object& b) {
  return a.kind == Kind::kInput && b.kind == Kind::kInput && a.channel->physical() > b.channel->physical();
}

/// The row that has taken an input's place because it bears another name now, or null.
const object* SuccessorOf(const QTreeWidgetItem& item) {
  const object& node = *NodeOf(&item);
  for (int row = 0; node.kind == Kind::kInput && row < item.parent()->childCount(); ++row) {
    const object* const other = NodeOf(item.parent()->child(row));
    if (other != &node && other->channel->physical() == node.channel->physical()) return other;
  }
  return nullptr;
}

converter::Description DescriptionOf(const object& node) {
  return node.channel ? node.channel->description() : converter::Description();
}

}  // namespace

NodeRows::NodeRows(QTreeWidget& view, Writer write) : view_(view), write_(std::move(write)) {
  view.setContextMenuPolicy(Qt::CustomContextMenu);
  connect(&view, &QWidget::customContextMenuRequested, this, [this](const QPoint& position) {
    QTreeWidgetItem* const item = view_.itemAt(position);
    if (!item) return;
    view_.setCurrentItem(item);
    emit MenuRequested(view_.viewport()->mapToGlobal(position));
  });
  connect(&view, &QTreeWidget::itemSelectionChanged, this, [this] { emit Selected(SelectedObject()); });
  connect(&view, &QTreeWidget::itemDoubleClicked, this, [this](const QTreeWidgetItem* item) {
    if (item->childCount() == 0) emit Opened();
  });
  blink_timer_.callOnTimeout(this, [this] {
    blink_phase_ = !blink_phase_;
    rows_[blinking_].item->setIcon(0, Picture(blink_phase_ ? "blink_on" : "blink_off"));
  });
}

void NodeRows::OnObjectAdded(const object* node) {
  QTreeWidgetItem* const parent =
      node->parent->key.isEmpty() ? view_.invisibleRootItem() : rows_.value(node->parent).item;
  if (!parent) return;
  int place = parent->childCount();
  while (place > 0 && CompareSiblings(*NodeOf(parent->child(place - 1)), *node)) --place;
  auto* item = new NodeItem(node);
  rows_.insert(node, {item});
  Refresh(*node);
  parent->insertChild(place, item);
  if (parent->childCount() == 1) parent->setExpanded(true);
}

void NodeRows::OnObjectRemoved(const object* node) {
  QTreeWidgetItem* const item = rows_.value(node).item;
  if (!item) return;
  // Else the view would move the selection on, and the next command would meet a node that the user never chose.
  const object* const selected = SelectedObject();
  if (selected && (selected == node || selected->parent == node)) Select(SuccessorOf(*item));
  Forget(*item);
  delete item;
}

void NodeRows::Forget(const QTreeWidgetItem& item) {
  if (NodeOf(&item) == blinking_) SetBlinking(nullptr);
  rows_.remove(NodeOf(&item));
  for (int child = 0; child < item.childCount(); ++child) Forget(*item.child(child));
}

void NodeRows::Refresh(const object& node) {
  const auto row = rows_.find(&node);
  if (row == rows_.end()) return;
  row->is_grey = IsSwitchedOff(node);
  row->description = DescriptionOf(node);
  QTreeWidgetItem& item = *row->item;
  write_(item, node);
  item.setIcon(0, Picture(NodePicture(node)));
  const QColor color = view_.palette().color(row->is_grey ? QPalette::Disabled : QPalette::Active, QPalette::Text);
  for (int column = 0; column < view_.columnCount(); ++column) item.setForeground(column, color);
}

void NodeRows::FollowServer() {
  for (auto row = rows_.cbegin(); row != rows_.cend(); ++row) {
    const object& node = *row.key();
    if (row->is_grey != IsSwitchedOff(node) || row->description != DescriptionOf(node)) Refresh(node);
  }
}

const object* NodeRows::SelectedObject() const {
  return NodeOf(view_.selectedItems().value(0));
}

void NodeRows::Select(const object* node) {
  if (node != SelectedObject())
    view_.setCurrentItem(rows_.value(node).item, 0, QItemSelectionModel::ClearAndSelect | QItemSelectionModel::Rows);
}

void NodeRows::SetBlinking(const object* node) {
  if (const object* before = std::exchange(blinking_, rows_.contains(node) ? node : nullptr)) Refresh(*before);
  blinking_ ? blink_timer_.start(kBlinkPeriod) : blink_timer_.stop();
}

}  // namespace qelora::devhub
