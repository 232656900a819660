#pragma once

#include <QStyledItemDelegate>

namespace qelora::activex {

/// Paints a level bar in each cell that has a `kLevelRole`, so that a long table needs no widget for each row.
class LevelDelegate : public QStyledItemDelegate {
 public:
  /// The share of full scale, as `CLevelbarCtrl::Level`.
  static constexpr int kLevelRole = Qt::UserRole + 100;

  using QStyledItemDelegate::QStyledItemDelegate;

  void paint(QPainter* painter, const QStyleOptionViewItem& option, const QModelIndex& index) const override;
  /// Such a column is not edited.
  QWidget* createEditor(QWidget*, const QStyleOptionViewItem&, const QModelIndex&) const override { return nullptr; }
};

}  // namespace qelora::activex
