#pragma once

#include <QWidget>

#include "activex/common/fitted_text.h"
#include "activex/common/look.h"
#include "activex/common/repaint.h"

namespace qelora::activex {

/// A control that shows luminous text, green on black until the host chooses otherwise.
class LitControl : public QWidget {
  Q_OBJECT
  Q_PROPERTY(quint32 ClrText READ ClrText WRITE SetClrText)
  Q_PROPERTY(quint32 ClrBgr READ ClrBgr WRITE SetClrBgr)
  Q_PROPERTY(bool Bold READ Bold WRITE SetBold)
  Q_PROPERTY(bool Italic READ Italic WRITE SetItalic)
  Q_PROPERTY(QString FontFace READ FontFace WRITE SetFontFace)

 public:
  OleColor ClrText() const { return text_color_; }
  void SetClrText(OleColor color) { SetAndRepaint(*this, text_color_, color); }

  OleColor ClrBgr() const { return back_color_; }
  void SetClrBgr(OleColor color) { SetAndRepaint(*this, back_color_, color); }

  bool Bold() const { return bold_; }
  void SetBold(bool bold) { SetAndRepaint(*this, bold_, bold); }

  bool Italic() const { return italic_; }
  void SetItalic(bool italic) { SetAndRepaint(*this, italic_, italic); }

  QString FontFace() const { return font_face_; }
  void SetFontFace(const QString& face) { SetAndRepaint(*this, font_face_, face); }

  QSize sizeHint() const override { return {160, 36}; }
  QSize minimumSizeHint() const override { return {56, 22}; }

 protected:
  static constexpr int kDefaultMinStringLength = 12;

  using QWidget::QWidget;

  /// The host's face and style, in no particular size.
  QFont Face() const;

  /// Draws `text` centred, at a size that would also fit each of `others` and any text of `min_length` characters.
  void DrawCaption(QPainter& painter, const QString& text, int min_length, QStringList others = {}) const;

 private:
  OleColor text_color_ = 0x008000;
  OleColor back_color_ = 0x000000;
  bool bold_ = true;
  bool italic_ = false;
  QString font_face_ = "Arial Cyr";
};

/// A luminous display sunk into the dialog. Displays that stand side by side leave out the bevels between them.
class LitDisplay : public LitControl {
  Q_OBJECT
  Q_PROPERTY(bool BevelUp READ BevelUp WRITE SetBevelUp)
  Q_PROPERTY(bool BevelDown READ BevelDown WRITE SetBevelDown)
  Q_PROPERTY(bool BevelLeft READ BevelLeft WRITE SetBevelLeft)
  Q_PROPERTY(bool BevelRight READ BevelRight WRITE SetBevelRight)

 public:
  bool BevelUp() const { return bevels_.testFlag(Qt::TopEdge); }
  void SetBevelUp(bool shown) { ShowBevel(Qt::TopEdge, shown); }

  bool BevelDown() const { return bevels_.testFlag(Qt::BottomEdge); }
  void SetBevelDown(bool shown) { ShowBevel(Qt::BottomEdge, shown); }

  bool BevelLeft() const { return bevels_.testFlag(Qt::LeftEdge); }
  void SetBevelLeft(bool shown) { ShowBevel(Qt::LeftEdge, shown); }

  bool BevelRight() const { return bevels_.testFlag(Qt::RightEdge); }
  void SetBevelRight(bool shown) { ShowBevel(Qt::RightEdge, shown); }

 protected:
  using LitControl::LitControl;

  /// Switched off, the display takes no input and changes its colours. For one that only shows a value, in its usual
  /// colours, use `setEnabled(false)`.
  void SwitchOn(bool on) { SetAndRepaint(*this, switched_on_, on); }
  bool IsSwitchedOn() const { return switched_on_; }

  /// The surface behind the text, with its bevels.
  void DrawGlass(QPainter& painter, const QColor& color) const;

 private:
  void ShowBevel(Qt::Edge edge, bool shown) { SetAndRepaint(*this, bevels_, Qt::Edges(bevels_).setFlag(edge, shown)); }

  Qt::Edges bevels_ = kAllEdges;
  bool switched_on_ = true;
};

}  // namespace qelora::activex
