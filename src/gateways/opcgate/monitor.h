#pragma once

#include <QTableView>
#include <QTimer>

#include "gateways/opcgate/item_icons.h"

namespace qelora::opcgate {

/// The list of values. It asks only for the rows in view.
class Monitor : public QTableView {
 public:
  Monitor(const TagModel& tags, const ItemIcons& icons);

  /// The tags right below a node; else the item itself.
  void Show(const QString& path);

 protected:
  void resizeEvent(QResizeEvent* event) override;

 private:
  class Rows;

  Rows* rows_;
  QTimer refresh_;
};

}  // namespace qelora::opcgate
