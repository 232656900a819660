#pragma once

#include <QVariantAnimation>
#include <QWidget>

#include "activex/common/about_box.h"
#include "activex/common/repaint.h"

namespace qelora::activex {

enum DIRECTION : int { DIRECTION_TOP, DIRECTION_BOTTOM, DIRECTION_RIGHT, DIRECTION_LEFT };

/// A small glossy round button with an arrow. Under the mouse it fades to turquoise.
class CRoundbuttonCtrl : public QWidget {
  Q_OBJECT
  Q_CLASSINFO("CLSID", "{71736675-6557-429E-96F0-60E967CE5379}")
  Q_CLASSINFO("ProgID", "QEL.ButtonEx.1")
  Q_PROPERTY(int Direction READ Direction WRITE SetDirection)
  Q_PROPERTY(QString ToolTipText READ ToolTipText WRITE SetToolTipText)

 public:
  explicit CRoundbuttonCtrl(QWidget* parent = nullptr);

  /// A `DIRECTION`; any other number shows no arrow.
  int Direction() const { return direction_; }
  void SetDirection(int direction) { SetAndRepaint(*this, direction_, direction); }

  QString ToolTipText() const { return toolTip(); }
  void SetToolTipText(const QString& text) { setToolTip(text); }

  void AboutBox() { ShowAboutBox(*this, "roundbutton"); }

  QSize sizeHint() const override { return {26, 26}; }

 signals:
  /// A click that began and ended on the button, without leaving it.
  void Press();

 protected:
  void paintEvent(QPaintEvent* event) override;
  void mousePressEvent(QMouseEvent* event) override;
  void mouseReleaseEvent(QMouseEvent* event) override;
  void mouseMoveEvent(QMouseEvent* event) override;
  void leaveEvent(QEvent*) override { Rest(); }
  void focusOutEvent(QFocusEvent*) override { Rest(); }

 private:
  void Rest();
  void DrawBody(QPainter& painter, const QRectF& bounds) const;

  int direction_ = DIRECTION_TOP;
  bool hovered_ = false;
  bool pressed_ = false;
  QVariantAnimation fade_;
};

}  // namespace qelora::activex
