#pragma once

#include "activex/common/about_box.h"
#include "activex/common/lit_control.h"

namespace qelora::activex {

/// A luminous push button, momentary or latching. The right button opens a list of captions to choose from.
class CPushctlCtrl : public LitControl {
  Q_OBJECT
  Q_CLASSINFO("CLSID", "{FBED57CD-ABB4-4140-9CC9-CBA320DE9C7B}")
  Q_CLASSINFO("ProgID", "PUSHCTL.PushctlCtrl.1")
  Q_PROPERTY(quint32 ClrPressed READ ClrPressed WRITE SetClrPressed)
  Q_PROPERTY(bool FlatButton READ FlatButton WRITE SetFlatButton)
  Q_PROPERTY(QString Caption READ Caption WRITE SetCaption)
  Q_PROPERTY(bool Down READ Down WRITE SetDown)
  Q_PROPERTY(Style PressStyle READ PressStyle WRITE SetPressStyle)
  Q_PROPERTY(int ItemIndex READ ItemIndex WRITE SetItemIndex)

 public:
  /// A fixing button latches at one press and lets go when the next click ends.
  enum class Style { NotFixing, Fixing };
  Q_ENUM(Style)

  explicit CPushctlCtrl(QWidget* parent = nullptr);

  OleColor ClrPressed() const { return pressed_color_; }
  void SetClrPressed(OleColor color) { SetAndRepaint(*this, pressed_color_, color); }

  /// A flat button has a frame only while it is pressed.
  bool FlatButton() const { return flat_; }
  void SetFlatButton(bool flat) { SetAndRepaint(*this, flat_, flat); }

  /// Setting it fires `Modify`.
  QString Caption() const { return caption_; }
  void SetCaption(const QString& caption);

  /// Whether it is latched. Setting it fires nothing.
  bool Down() const { return down_; }
  void SetDown(bool down);

  Style PressStyle() const { return style_; }
  void SetPressStyle(Style style) { style_ = style; }

  /// Setting an item's index makes that item the caption, and -1 clears the caption. Any other number looks the caption
  /// up in the list.
  int ItemIndex() const { return index_; }
  void SetItemIndex(int index);

  void AddString(const QString& item) { items_ << item; }
  /// Empties the list and the caption.
  void Reset();

  /// The characters are narrow enough for a caption of this length.
  void SetMinStringLength(short length) { SetAndRepaint(*this, min_length_, length); }
  short GetMinStringLength() const { return min_length_; }

  void AboutBox() { ShowAboutBox(*this, "pushctl"); }

 signals:
  void Modify(const QString& caption);
  void Press(bool pressed);
  void Click();
  void MouseUp(Qt::MouseButton button, Qt::KeyboardModifiers shift, int x, int y);

 protected:
  void paintEvent(QPaintEvent* event) override;
  void mousePressEvent(QMouseEvent* event) override;
  void mouseReleaseEvent(QMouseEvent* event) override;
  void contextMenuEvent(QContextMenuEvent* event) override;

 private:
  void Actuate(bool pressed);

  OleColor pressed_color_ = 0x004000;
  bool flat_ = false;
  QString caption_;
  Style style_ = Style::NotFixing;
  bool down_ = false;
  bool looks_pressed_ = false;
  bool latched_by_this_press_ = false;
  QStringList items_;
  int index_ = -1;
  short min_length_ = kDefaultMinStringLength;
};

}  // namespace qelora::activex
