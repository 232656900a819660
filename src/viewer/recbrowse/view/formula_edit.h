#pragma once

#include <QMenu>
#include <QPlainTextEdit>

#include "viewer/recbrowse/data/result_data.h"

namespace qelora::recbrowse {

/// One line for a column's formula, coloured as it is typed, with a menu of columns, signs and functions.
class FormulaEdit : public QPlainTextEdit {
  Q_OBJECT

 public:
  /// The table, whose columns the menu lists, outlives the edit.
  explicit FormulaEdit(const ResultData& data, QWidget* parent = nullptr);

  QString Formula() const { return toPlainText().trimmed(); }

 signals:
  /// By Enter or Escape.
  void Confirmed();
  void FocusLost();

 protected:
  void keyPressEvent(QKeyEvent* event) override;
  void focusOutEvent(QFocusEvent* event) override;
  void contextMenuEvent(QContextMenuEvent* event) override;
  void insertFromMimeData(const QMimeData* source) override;

 private:
  void RebuildColumnMenu();
  void AddInsertion(QMenu& menu, const QString& text);

  const ResultData& data_;
  QMenu* menu_ = new QMenu(this);
  QMenu* column_menu_ = menu_->addMenu("Столбцы");
};

}  // namespace qelora::recbrowse
