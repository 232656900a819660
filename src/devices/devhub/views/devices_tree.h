#pragma once

#include <QTreeWidget>

#include "devices/devhub/views/node_rows.h"

namespace qelora::devhub {

/// The brief view: the names of modules and boards, and of their channels.
class CDevicesTree : public QTreeWidget {
 public:
  CDevicesTree() {
    setObjectName("tree");
    setHeaderHidden(true);
    setUniformRowHeights(true);
    setIconSize({16, 16});
  }

  NodeRows& rows() { return rows_; }

 private:
  static constexpr int kRowHeight = 22;

  NodeRows rows_{*this, [](QTreeWidgetItem& item, const object& node) {
                   item.setText(0, node.Title());
                   item.setSizeHint(0, {0, kRowHeight});
                 }};
};

}  // namespace qelora::devhub
