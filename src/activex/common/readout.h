#pragma once

#include <QWidget>

#include "activex/common/look.h"
#include "activex/common/repaint.h"

namespace qelora::activex {

/// One line of text behind glass, as large as the widget allows. Its size never follows the text, so a changing value
/// does not move a layout.
class Readout : public QWidget {
  Q_OBJECT
  Q_PROPERTY(QString Text READ Text WRITE SetText)
  Q_PROPERTY(quint32 TextColor READ TextColor WRITE SetTextColor)
  Q_PROPERTY(quint32 BackColor READ BackColor WRITE SetBackColor)

 public:
  explicit Readout(QWidget* parent = nullptr);

  QString Text() const { return text_; }
  void SetText(const QString& text) { SetAndRepaint(*this, text_, text); }

  OleColor TextColor() const { return text_color_; }
  void SetTextColor(OleColor color) { SetAndRepaint(*this, text_color_, color); }

  OleColor BackColor() const { return back_color_; }
  void SetBackColor(OleColor color) { SetAndRepaint(*this, back_color_, color); }

  QSize sizeHint() const override { return {160, 44}; }
  QSize minimumSizeHint() const override { return {28, 20}; }

 protected:
  void paintEvent(QPaintEvent* event) override;

 private:
  QString text_;
  OleColor text_color_ = ToOleColor(kInk);
  OleColor back_color_ = ToOleColor(kGlass);
};

}  // namespace qelora::activex
