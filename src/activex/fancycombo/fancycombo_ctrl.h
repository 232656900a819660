#pragma once

#include <QMouseEvent>
#include <QWidget>
#include <algorithm>

#include "activex/common/about_box.h"
#include "activex/common/look.h"
#include "activex/common/repaint.h"

namespace qelora::activex {

/// A glossy drop-down list. A click or the Space key opens the items of `TextString`; the chosen one becomes the
/// caption.
class CFancycomboCtrl : public QWidget {
  Q_OBJECT
  Q_CLASSINFO("CLSID", "{ED6C9EA4-B682-4020-8AEB-3EFB252F1C2A}")
  Q_CLASSINFO("ProgID", "FANCYCOMBO.FancycomboCtrl.1")
  Q_PROPERTY(quint32 ColorBack READ ColorBack WRITE SetColorBack)
  Q_PROPERTY(quint32 ColorText READ ColorText WRITE SetColorText)
  Q_PROPERTY(bool LeftBound READ LeftBound WRITE SetLeftBound)
  Q_PROPERTY(bool RightBound READ RightBound WRITE SetRightBound)
  Q_PROPERTY(bool TopBound READ TopBound WRITE SetTopBound)
  Q_PROPERTY(bool BottomBound READ BottomBound WRITE SetBottomBound)
  Q_PROPERTY(QString TextString READ TextString WRITE SetTextString)
  Q_PROPERTY(int TextSize READ TextSize WRITE SetTextSize)
  Q_PROPERTY(int TextFontType READ TextFontType WRITE SetTextFontType)
  Q_PROPERTY(QString Caption READ Caption WRITE SetCaption)

 public:
  /// The bits of `TextFontType`.
  enum FontStyle { kRegular = 0, kBold = 1, kItalic = 2, kUnderline = 4, kStrikeOut = 8 };

  explicit CFancycomboCtrl(QWidget* parent = nullptr);

  OleColor ColorBack() const { return back_color_; }
  void SetColorBack(OleColor color) { SetAndRepaint(*this, back_color_, color); }

  OleColor ColorText() const { return text_color_; }
  void SetColorText(OleColor color) { SetAndRepaint(*this, text_color_, color); }

  /// Whether an edge fades softly into the dialog.
  bool LeftBound() const { return left_bound_; }
  void SetLeftBound(bool soft) { SetAndRepaint(*this, left_bound_, soft); }
  bool RightBound() const { return right_bound_; }
  void SetRightBound(bool soft) { SetAndRepaint(*this, right_bound_, soft); }
  bool TopBound() const { return top_bound_; }
  void SetTopBound(bool soft) { SetAndRepaint(*this, top_bound_, soft); }
  bool BottomBound() const { return bottom_bound_; }
  void SetBottomBound(bool soft) { SetAndRepaint(*this, bottom_bound_, soft); }

  /// The items, each followed by ";". What follows the last ";" is no item.
  QString TextString() const { return text_string_; }
  void SetTextString(const QString& items) { text_string_ = items; }
  QStringList Items() const;
  /// Makes `TextString` of `items`. A ";" within one becomes ",", so that every item keeps its index.
  void SetItems(const QStringList& items);

  /// Only kept for the host: the text has the size of the widget's font.
  int TextSize() const { return text_size_; }
  void SetTextSize(int size) { text_size_ = size; }

  int TextFontType() const { return font_style_; }
  void SetTextFontType(int style) { SetAndRepaint(*this, font_style_, std::clamp<int>(style, kRegular, kStrikeOut)); }

  /// Setting it fires nothing.
  QString Caption() const { return caption_; }
  void SetCaption(const QString& caption) { SetAndRepaint(*this, caption_, caption); }

  /// The caption as it is drawn: with ".." for its middle where it does not fit.
  QString ShownText() const;

  void AboutBox() { ShowAboutBox(*this, "fancycombo"); }

  QSize sizeHint() const override;
  QSize minimumSizeHint() const override;

 signals:
  /// The user chose an item, and it is the caption now.
  void SelectedItem(const QString& item, int index);

 protected:
  void paintEvent(QPaintEvent* event) override;
  void mousePressEvent(QMouseEvent* event) override { event->accept(); }
  void mouseReleaseEvent(QMouseEvent* event) override;
  void keyReleaseEvent(QKeyEvent* event) override;

 private:
  QFont TextFont() const;
  QRect TextRect() const;
  void DrawSurface(QPainter& painter) const;
  void OpenList();

  OleColor back_color_ = 0x000000;
  OleColor text_color_ = 0xFFFFFF;
  bool left_bound_ = true;
  bool right_bound_ = true;
  bool top_bound_ = true;
  bool bottom_bound_ = true;
  QString text_string_ = "Быстро 0.1 с;Медленно 1 с;Сверхмедленно 10 с;";
  int text_size_ = 10;
  int font_style_ = kBold | kItalic;
  QString caption_ = "-.-";
};

}  // namespace qelora::activex
