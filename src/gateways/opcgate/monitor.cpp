#include "gateways/opcgate/monitor.h"

#include <QHeaderView>

namespace qelora::opcgate {
namespace {

constexpr std::chrono::milliseconds kRefreshPeriod{1000};

enum Column { kNameColumn, kProtocolColumn, kTypeColumn, kValueColumn };

constexpr struct {
  const char* title;
  double parts_of_width;
} kColumns[] = {{"Name", 2.9}, {"Protocol", 4.6}, {"Type", 5.5}, {"Value", 5.5}};

}  // namespace

class Monitor::Rows : public QAbstractTableModel {
 public:
  Rows(const TagModel& tags, const ItemIcons& icons, QObject* parent)
      : QAbstractTableModel(parent), tags_(tags), icons_(icons) {}

  void Show(const QString& path) {
    beginResetModel();
    paths_.clear();
    if (const tagTree* item = tags_.Find(path)) {
      for (const tagTree& child : item->children) {
        if (child.tag) paths_ << child.path;
      }
    }
    if (paths_.isEmpty()) paths_ << path;
    endResetModel();
  }

  bool HasValues() const {
    const tagTree* first = tags_.Find(paths_.value(0));
    return first && first->tag;
  }

  int rowCount(const QModelIndex&) const override { return static_cast<int>(paths_.size()); }
  int columnCount(const QModelIndex&) const override { return std::size(kColumns); }

  QVariant headerData(int column, Qt::Orientation orientation, int role) const override {
    return orientation == Qt::Horizontal && role == Qt::DisplayRole ? kColumns[column].title : QVariant();
  }

  QVariant data(const QModelIndex& cell, int role) const override {
    const tagTree* item = tags_.Find(paths_.at(cell.row()));
    if (item && role == Qt::DecorationRole && cell.column() == kNameColumn) return icons_.Of(*item);
    if (!item || role != Qt::DisplayRole) return {};
    switch (cell.column()) {
      case kNameColumn:
        return item->path.isEmpty() ? kServerName : item->Name();
      case kProtocolColumn:
        return ProtocolText(item->node.protocol);
      case kTypeColumn:
        return item->tag ? TypeText(item->tag->type) : QString();
      default:
        return tags_.ValueOrQualityText(item->path);
    }
  }

 private:
  const TagModel& tags_;
  const ItemIcons& icons_;
  QStringList paths_;
};

Monitor::Monitor(const TagModel& tags, const ItemIcons& icons) : rows_(new Rows(tags, icons, this)) {
  setModel(rows_);
  setSelectionBehavior(SelectRows);
  setWordWrap(false);
  verticalHeader()->hide();
  verticalHeader()->setDefaultSectionSize(fontMetrics().height() * 3 / 2);
  horizontalHeader()->setStretchLastSection(true);
  horizontalHeader()->setDefaultAlignment(Qt::AlignLeft);
  refresh_.callOnTimeout(this, [this] {
    viewport()->update(columnViewportPosition(kValueColumn), 0, columnWidth(kValueColumn), height());
  });
}

void Monitor::Show(const QString& path) {
  rows_->Show(path);
  rows_->HasValues() ? refresh_.start(kRefreshPeriod) : refresh_.stop();
}

void Monitor::resizeEvent(QResizeEvent* event) {
  for (int column = 0; column < kValueColumn; ++column) {
    setColumnWidth(column, static_cast<int>(width() / kColumns[column].parts_of_width));
  }
  QTableView::resizeEvent(event);
}

}  // namespace qelora::opcgate
