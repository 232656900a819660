#pragma once

#include <QHash>
#include <QTimer>
#include <QTreeWidget>
#include <functional>

#include "devices/devhub/converter/description.h"
#include "devices/devhub/model/object.h"

namespace qelora::devhub {

/// Gives a view a row for each node, with its picture and colour, and inputs in their order.
class NodeRows : public QObject {
  Q_OBJECT

 public:
  /// Sets the texts of a row.
  using Writer = std::function<void(QTreeWidgetItem&, const object&)>;

  NodeRows(QTreeWidget& view, Writer write);

  void OnObjectAdded(const object* node);
  void OnObjectRemoved(const object* node);
  /// Shows the node as it is now.
  void Refresh(const object& node);
  /// Refreshes the nodes that have been switched on or off, or are described anew.
  void FollowServer();

  const object* SelectedObject() const;
  void Select(const object* node);
  /// Makes the picture of this node, or of none, change twice a second.
  void SetBlinking(const object* node);

 signals:
  void Selected(const qelora::devhub::object* node);
  /// A node without children was double-clicked.
  void Opened();
  /// For the selected node, at that place on the screen.
  void MenuRequested(const QPoint& position);

 private:
  struct Row {
    QTreeWidgetItem* item = nullptr;
    bool is_grey = false;
    converter::Description description = {};
  };

  void Forget(const QTreeWidgetItem& item);

  QTreeWidget& view_;
  const Writer write_;
  QHash<const object*, Row> rows_;
  const object* blinking_ = nullptr;
  bool blink_phase_ = false;
  QTimer blink_timer_;
};

}  // namespace qelora::devhub
