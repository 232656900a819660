#include "activex/fancycombo/fancycombo_ctrl.h"

#include <QLinearGradient>

#include "activex/common/popup_list.h"

namespace qelora::activex {
namespace {

constexpr int kBorder = 2;
constexpr int kTextIndent = 7;
constexpr int kArrowRoom = 19;
constexpr int kArrowAlpha = 190;
constexpr QColor kHoverVeil(0xBF, 0xDB, 0xFF, 110);
constexpr QColor kFocusGlow(0xBF, 0xDB, 0xFF, 120);
constexpr QColor kFocusLine(0x00, 0xA2, 0xE8, 110);

/// The colour of the upper half: three tenths of the way to white.
QColor Lightened(const QColor& color) {
  const auto lighten = [](int channel) { return channel + (255 - channel) * 3 / 10; };
  return {lighten(color.red()), lighten(color.green()), lighten(color.blue())};
}

/// Lays `color` over `bounds`, opaque at `edge` and gone two borders further along `inwards`.
void FadeEdge(QPainter& painter, const QRect& bounds, const QPointF& edge, const QPointF& inwards, QColor color) {
  QLinearGradient fade(edge, edge + inwards * 2 * kBorder);
  fade.setColorAt(0, color);
  color.setAlpha(0);
  fade.setColorAt(1, color);
  painter.fillRect(bounds, fade);
}

void DrawTriangle(QPainter& painter, const QPointF& centre, QColor color) {
  color.setAlpha(kArrowAlpha);
  painter.setPen(Qt::NoPen);
  painter.setBrush(color);
  painter.drawPolygon(QPolygonF({{-4, -3}, {4, -3}, {0, 3}}).translated(centre));
}

void DrawFocusGlow(QPainter& painter, const QRectF& bounds) {
  constexpr double kRadius = 3;
  painter.setBrush(Qt::NoBrush);
  for (const QPen& pen : {QPen(kFocusGlow, 6), QPen(kFocusLine, 1)}) {
    painter.setPen(pen);
    painter.drawRoundedRect(bounds.adjusted(0.5, 0.5, -0.5, -0.5), kRadius, kRadius);
  }
}

}  // namespace

CFancycomboCtrl::CFancycomboCtrl(QWidget* parent) : QWidget(parent) {
  setAttribute(Qt::WA_Hover);
  setCursor(Qt::PointingHandCursor);
  setFocusPolicy(Qt::StrongFocus);
}

QStringList CFancycomboCtrl::Items() const {
  QStringList items = text_string_.split(';');
  items.removeLast();
  return items;
}

void CFancycomboCtrl::SetItems(const QStringList& items) {
  text_string_.clear();
  for (QString item : items) text_string_ += item.replace(';', ',') + ';';
}

QString CFancycomboCtrl::ShownText() const {
  const QFontMetrics metrics(TextFont());
  const qsizetype middle = caption_.size() / 2;
  QString shown = caption_;
  for (qsizetype kept = middle - 1; kept >= 0 && metrics.horizontalAdvance(shown) > TextRect().width(); --kept) {
    shown = caption_.left(kept) + ".." + caption_.mid(2 * middle - kept, kept);
  }
  return shown;
}

QSize CFancycomboCtrl::sizeHint() const {
  constexpr int kUsualCharacters = 20;
  return minimumSizeHint() + QSize(kUsualCharacters * fontMetrics().averageCharWidth(), 2 * kBorder);
}

QSize CFancycomboCtrl::minimumSizeHint() const {
  return {kTextIndent + fontMetrics().horizontalAdvance("..") + kArrowRoom, fontMetrics().height() + 4 * kBorder};
}

void CFancycomboCtrl::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  DrawSurface(painter);
  const QColor ink = ColorFor(*this, FromOleColor(text_color_));
  painter.setRenderHint(QPainter::Antialiasing);
  painter.setFont(TextFont());
  painter.setPen(ink);
  painter.drawText(TextRect(), Qt::AlignVCenter | Qt::TextSingleLine | Qt::TextDontClip, ShownText());
  DrawTriangle(painter, QPoint(width() - 6 * kBorder, height() / 2), ink);
  if (hasFocus()) DrawFocusGlow(painter, rect());
}

void CFancycomboCtrl::mouseReleaseEvent(QMouseEvent* event) {
  if (event->button() == Qt::LeftButton && rect().contains(event->pos())) OpenList();
}

void CFancycomboCtrl::keyReleaseEvent(QKeyEvent* event) {
  if (event->key() != Qt::Key_Space || event->isAutoRepeat()) return event->ignore();
  OpenList();
}

QFont CFancycomboCtrl::TextFont() const {
  QFont styled = font();
  styled.setBold(font_style_ & kBold);
  styled.setItalic(font_style_ & kItalic);
  styled.setUnderline(font_style_ & kUnderline);
  styled.setStrikeOut(font_style_ & kStrikeOut);
  return styled;
}

QRect CFancycomboCtrl::TextRect() const {
  return rect().adjusted(kTextIndent, 0, -kArrowRoom, 0);
}

void CFancycomboCtrl::DrawSurface(QPainter& painter) const {
  const QColor back = ColorFor(*this, FromOleColor(back_color_));
  painter.fillRect(rect(), back);
  painter.fillRect(0, 0, width(), height() / 2, Lightened(back));
  const QColor dialog = palette().window().color();
  if (top_bound_) FadeEdge(painter, rect(), {0, 0}, {0, 1}, dialog);
  if (bottom_bound_) FadeEdge(painter, rect(), QPoint(0, height()), {0, -1}, dialog);
  if (left_bound_) FadeEdge(painter, rect(), {0, 0}, {1, 0}, dialog);
  if (right_bound_) FadeEdge(painter, rect(), QPoint(width(), 0), {-1, 0}, dialog);
  if (isEnabled() && underMouse()) painter.fillRect(rect().adjusted(kBorder, kBorder, -kBorder, -kBorder), kHoverVeil);
}

void CFancycomboCtrl::OpenList() {
  const QStringList items = Items();
  const auto choose = [this, items](int index) {
    // What is chosen is the text. The items may have changed while the list was open.
    const QStringList present = Items();
    if (present.value(index) != items[index]) {
      if (present.count(items[index]) != 1) return;
      index = static_cast<int>(present.indexOf(items[index]));
    }
    SetCaption(present[index]);
    emit SelectedItem(present[index], index);
  };
  ShowPopupList(*this, mapToGlobal(QPoint(kBorder, height() - kBorder)),
                {.items = items,
                 .is_marked = [&](int index) { return items[index] == caption_; },
                 .choose = choose,
                 .mark = PopupList::Mark::kCheck,
                 .minimum_width = width() - 2 * kBorder});
}

}  // namespace qelora::activex
