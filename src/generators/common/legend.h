#pragma once

#include <QScrollArea>
#include <span>
#include <vector>

#include "generators/common/control/channel_setup.h"

class QCheckBox;
class QVBoxLayout;

namespace qelora::activex {
class ColorButton;
}

namespace qelora::shaker {

/// A curve's colour, which the user may change, and the box that shows or hides the curve. It begins unticked.
class CLegendItem : public QWidget {
  Q_OBJECT

 public:
  CLegendItem(const QString& label, Color color, QWidget* parent = nullptr);

  QString Label() const { return label_; }
  void SetLabel(const QString& label);
  Color CurveColor() const;
  bool IsTicked() const;

 signals:
  void Changed();

 private:
  QString label_;
  activex::ColorButton* swatch_;
  QCheckBox* box_;
};

/// A `CLegendItem` for each row of a test that is in use.
class Legend : public QScrollArea {
  Q_OBJECT

 public:
  struct Entry {
    std::size_t row;  ///< Of the test.
    CLegendItem* item;
  };

  explicit Legend(QWidget* parent = nullptr);

  /// An item that keeps its place keeps its colour and its tick.
  void SetRows(std::span<const CHANNELINFO> rows);
  const std::vector<Entry>& Entries() const { return entries_; }
  std::vector<Entry> TickedEntries() const;

 signals:
  void Changed();

 private:
  QVBoxLayout* items_;
  std::vector<Entry> entries_;
};

}  // namespace qelora::shaker
