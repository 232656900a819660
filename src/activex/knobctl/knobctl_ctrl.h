#pragma once

#include "activex/common/about_box.h"
#include "activex/common/lit_control.h"
#include "activex/common/wheel.h"

namespace qelora::activex {

/// A regulator over a list of texts: the wheel steps through them and the right button lists them. Without a list it is
/// a display for whatever the host puts in `Value`.
class CKnobctlCtrl : public LitDisplay {
  Q_OBJECT
  Q_CLASSINFO("CLSID", "{84058765-60A7-4EB0-85C5-E408DED61D97}")
  Q_CLASSINFO("ProgID", "KNOBCTL.KnobctlCtrl.1")
  Q_PROPERTY(int ItemIndex READ ItemIndex WRITE SetItemIndex)
  Q_PROPERTY(QString Value READ Value WRITE SetValue)
  Q_PROPERTY(int StringCount READ StringCount)

 public:
  explicit CKnobctlCtrl(QWidget* parent = nullptr);

  /// Empties the list and fires nothing.
  void Reset();
  void AddString(const QString& item);
  int StringCount() const { return items_.size(); }

  /// -1 when no item is selected. Setting it fires `Modify`; an index outside the list selects none.
  int ItemIndex() const { return index_; }
  void SetItemIndex(int index);

  /// The text shown. Setting it fires nothing and leaves the selection alone.
  QString Value() const { return value_; }
  void SetValue(const QString& text) { SetAndRepaint(*this, value_, text); }

  /// The characters are narrow enough for a text of this length.
  void SetMinStringLength(short length) { SetAndRepaint(*this, min_length_, length); }
  short GetMinStringLength() const { return min_length_; }

  void AboutBox() { ShowAboutBox(*this, "knobctl"); }

  /// Only 1 switches the display on.
  void EnaWindow(int enable) { SwitchOn(enable == 1); }

 signals:
  void Modify(const QString& value);

 protected:
  void paintEvent(QPaintEvent* event) override;
  void contextMenuEvent(QContextMenuEvent* event) override;
  void wheelEvent(QWheelEvent* event) override;

 private:
  QColor ShownColor(OleColor color) const;

  QStringList items_;
  int index_ = -1;
  QString value_;
  short min_length_ = kDefaultMinStringLength;
  WheelNotches wheel_;
};

}  // namespace qelora::activex
