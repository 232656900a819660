#pragma once

#include <QTreeWidget>
#include <vector>

namespace qelora::devhub {

/// A list whose columns always fill its width, each in proportion to its base width.
class FittedList : public QTreeWidget {
 public:
  FittedList();

  /// Also undoes what the user has dragged, as every change of size does.
  void FitColumns();
  /// The width at which no column is narrower than its base.
  int BaseWidth() const;

 protected:
  /// Adds a column with the caption's width as its base.
  void InsertColumnFit(const QString& caption, Qt::Alignment alignment = Qt::AlignLeft);
  /// Widens a column's base to the text and `more` pixels, unless the text is very long.
  void FitColumnToText(int column, const QString& text, int more = 0);
  void WidenColumn(int column, int width);
  /// Adds a row whose height is at least so many pixels.
  QTreeWidgetItem* AddRow(const QString& text, int height);

  void resizeEvent(QResizeEvent* event) override;

 private:
  std::vector<int> base_widths_;
};

}  // namespace qelora::devhub
