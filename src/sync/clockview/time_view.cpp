#include "sync/clockview/time_view.h"

#include <QDateTime>
#include <QMenu>
#include <QMouseEvent>
#include <QPainter>
#include <QScrollBar>
#include <algorithm>
#include <cmath>

#include "sync/clockview/channel_facts.h"
#include "sync/clockview/node_icons.h"

namespace qelora::clockview {
namespace {

using server::ChannelKind;

constexpr int kIndent = 20;
constexpr int kBoxSize = 10;
constexpr int kIconSize = 20;
constexpr int kBottomMargin = 10;
constexpr int kTextGap = 4;

constexpr QColor kSwitchedOffInk(0xD3, 0xD3, 0xD3);
constexpr QColor kBoxInk(0x19, 0x19, 0x19);
constexpr QColor kSelectionFrame(0x32, 0x32, 0x32, 0xC8);

/// By `Level`.
constexpr struct {
  QColor selection;
  int points;
  bool bold;
} kLevelLooks[] = {{QColor(0x80, 0, 0, 0x96), 10, true},
                   {QColor(0x80, 0, 0, 0x96), 10, true},
                   {QColor(0, 0, 0x80, 0x96), 10, false},
                   {QColor(0, 0x80, 0, 0x96), 9, false}};

void SetFontOf(Level level, QPainter& painter) {
  QFont font = painter.font();
  font.setPointSize(kLevelLooks[static_cast<int>(level)].points);
  font.setBold(kLevelLooks[static_cast<int>(level)].bold);
  painter.setFont(font);
}

bool IsSwitchedOff(const Node& node) {
  if (node.level == Level::kDevice) return node.kind == ChannelKind::kGone;
  return node.kind == ChannelKind::kGone || node.kind == ChannelKind::kSwitchedOff ||
         node.kind == ChannelKind::kOtherPublished;
}

QString ValueOf(const Node& node) {
  if (node.level == Level::kChannel || !node.expanded) return FormatElapsed(node.time_s);
  return node.level == Level::kDevice ? QString::number(node.children.size()) : QString();
}

/// The name gives way to the value.
void DrawNameAndValue(QPainter& painter, const QRect& place, const QString& name, const QString& value) {
  constexpr int kFlags = Qt::AlignVCenter | Qt::TextSingleLine | Qt::TextDontClip;
  const QFontMetrics metrics = painter.fontMetrics();
  const int room = place.width() - metrics.horizontalAdvance(value) - 2 * kTextGap;
  painter.drawText(place, kFlags | Qt::AlignLeft, metrics.elidedText(name, Qt::ElideMiddle, room));
  painter.drawText(place, kFlags | Qt::AlignRight, value);
}

}  // namespace

CMyScrollView::CMyScrollView(dataport::CDataportCtrl& port) : port_(port) {
  setFrameShape(QFrame::NoFrame);
  setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
  verticalScrollBar()->setSingleStep(kRowHeight);
  viewport()->setAttribute(Qt::WA_OpaquePaintEvent);
}

void CMyScrollView::Gather() {
  std::vector<ListedChannel> channels;
  for (int channel = 0; channel < port_.QuanChan(); ++channel) {
    channels.push_back({port_.Commentary(channel), port_.GroupName(channel), port_.TypeAdc(channel)});
  }
  icons_.clear();
  tree_.Build(channels);
  ListRows();
}

void CMyScrollView::ReadTimes() {
  if (held_) return;
  channel_count_ = std::max(port_.QuanChan(), 0);
  working_time_s_ = port_.WorkingTime();
  // The first time codes of a module may give time zero another name.
  const double start_s = port_.GetStartTime();
  const auto start = QDateTime::fromSecsSinceEpoch(std::llround(std::trunc(start_s)));
  start_time_ = start_s == 0 ? QString() : start.toString("dd.MM.yyyy HH:mm:ss");
  for (const auto& [node, depth] : rows_) {
    node->time_s = node->channel < 0 ? 0 : port_.CurrentTime(node->channel);
    if (node->level == Level::kDevice) node->kind = ChannelKind{port_.GetStatus(node->children.back().channel)};
    if (node->level != Level::kChannel) continue;
    node->kind = ChannelKind{port_.GetStatus(node->channel)};
    // A record's channel is played only while somebody uses it.
    port_.NumFileUsed(node->channel);
  }
  viewport()->update();
}

void CMyScrollView::paintEvent(QPaintEvent*) {
  QPainter painter(viewport());
  painter.fillRect(viewport()->rect(), Qt::white);
  const int top = verticalScrollBar()->value();
  painter.translate(0, -top);
  PaintHeader(painter);
  // A line reaches a little into the row below it.
  const int first = std::max(top / kRowHeight - kHeaderRows - 1, 0);
  const int end = std::min((top + viewport()->height()) / kRowHeight + 1, RowCount()) - kHeaderRows;
  for (int index = first; index < end; ++index) {
    PaintLine(painter, index);
    if (rows_[index].node->level != Level::kChannel) PaintBox(painter, index);
  }
}

void CMyScrollView::resizeEvent(QResizeEvent*) {
  FitScrollBar();
}

void CMyScrollView::wheelEvent(QWheelEvent* event) {
  verticalScrollBar()->triggerAction(event->angleDelta().y() > 0 ? QScrollBar::SliderSingleStepSub
                                                                 : QScrollBar::SliderSingleStepAdd);
}

void CMyScrollView::mousePressEvent(QMouseEvent* event) {
  if (event->button() == Qt::LeftButton) held_ = true;
  if (event->button() != Qt::RightButton) return;
  const Node* node = NodeAt(*event, &CMyScrollView::LineOf);
  if (!node || node->level != Level::kChannel) return;
  held_ = false;  // The menu takes the release of a held left button.
  ShowFacts(node->channel, event->globalPosition().toPoint());
}

void CMyScrollView::mouseReleaseEvent(QMouseEvent* event) {
  if (event->button() != Qt::LeftButton) return;
  if (Node* node = NodeAt(*event, &CMyScrollView::BoxOf)) node->expanded = !node->expanded;
  tree_.Select(NodeAt(*event, &CMyScrollView::LineOf));
  held_ = false;
  ListRows();
}

void CMyScrollView::mouseDoubleClickEvent(QMouseEvent* event) {
  Node* node = NodeAt(*event, &CMyScrollView::LineOf);
  if (event->button() != Qt::LeftButton || !node || node->level == Level::kChannel) return mousePressEvent(event);
  node->expanded = !node->expanded;
  ListRows();
}

QRect CMyScrollView::BoxOf(int index) const {
  const auto& [node, depth] = rows_[index];
  if (node->level == Level::kChannel) return {};
  return {depth * kIndent + 5, (kHeaderRows + index) * kRowHeight + 10, kBoxSize, kBoxSize};
}

QRect CMyScrollView::LineOf(int index) const {
  const auto& [node, depth] = rows_[index];
  const int indent = depth * kIndent;
  const int top = (kHeaderRows + index) * kRowHeight;
  const QRect row(0, top, viewport()->width(), kRowHeight);
  return node->level == Level::kChannel ? row.adjusted(indent + 24, 5, -indent - 30, 0)
                                        : row.adjusted(indent + 20, 6, -50, 2);
}

Node* CMyScrollView::NodeAt(const QMouseEvent& event, QRect (CMyScrollView::*place_of)(int) const) const {
  const QPoint point = event.position().toPoint() + QPoint(0, verticalScrollBar()->value());
  for (int index = 0; index < std::ssize(rows_); ++index) {
    if ((this->*place_of)(index).contains(point)) return rows_[index].node;
  }
  return nullptr;
}

void CMyScrollView::PaintHeader(QPainter& painter) const {
  const std::pair<const char*, QString> lines[kHeaderRows] = {
      {"Количество каналов acqserver", QString::number(channel_count_)},
      {"Время старта acqserver", start_time_},
      {"Глобальное время acqserver", FormatElapsed(working_time_s_)}};
  SetFontOf(Level::kServer, painter);
  painter.setPen(Qt::black);
  QRect place(4, 5, viewport()->width() - 14, 15);
  for (const auto& [name, value] : lines) {
    DrawNameAndValue(painter, place, name, value);
    place.translate(0, kRowHeight);
  }
}

void CMyScrollView::PaintBox(QPainter& painter, int index) const {
  constexpr int kArm = 3;
  const QRect box = BoxOf(index);
  const QPoint middle = box.topLeft() + QPoint(kBoxSize / 2, kBoxSize / 2);
  painter.setPen(kBoxInk);
  painter.drawRect(box);
  painter.drawLine(middle - QPoint(kArm, 0), middle + QPoint(kArm, 0));
  if (!rows_[index].node->expanded) painter.drawLine(middle - QPoint(0, kArm), middle + QPoint(0, kArm));
}

void CMyScrollView::PaintLine(QPainter& painter, int index) {
  const Node& node = *rows_[index].node;
  QRect line = LineOf(index);
  if (node.selected) {
    painter.fillRect(line, kLevelLooks[static_cast<int>(node.level)].selection);
    painter.setPen(kSelectionFrame);
    painter.drawRect(line);
  }
  QString name = node.name;
  if (node.level == Level::kChannel) {
    name.prepend(QString("%1 -  ").arg(node.channel + 1));
  } else {
    IconOf(node).paint(&painter, line.left(), line.center().y() - kIconSize / 2 + 1, kIconSize, kIconSize);
    line.setLeft(line.left() + kIconSize + kTextGap);
  }
  SetFontOf(node.level, painter);
  painter.setPen(node.selected ? QColor(Qt::white) : IsSwitchedOff(node) ? kSwitchedOffInk : QColor(Qt::black));
  DrawNameAndValue(painter, line, name, ValueOf(node));
}

const QIcon& CMyScrollView::IconOf(const Node& node) {
  if (!icons_.contains(&node)) icons_[&node] = QIcon(IconPath(node));
  return icons_[&node];
}

void CMyScrollView::ListRows() {
  rows_ = tree_.Rows();
  FitScrollBar();
  ReadTimes();
  viewport()->update();
  emit RowsChanged();
}

void CMyScrollView::FitScrollBar() {
  verticalScrollBar()->setRange(0, std::max(RowCount() * kRowHeight + kBottomMargin - viewport()->height(), 0));
  verticalScrollBar()->setPageStep(viewport()->height());
}

void CMyScrollView::ShowFacts(int channel, QPoint position) {
  auto* menu = new QMenu(this);
  menu->setAttribute(Qt::WA_DeleteOnClose);
  // The entries are there to be read, though none can be chosen.
  QPalette colours = menu->palette();
  colours.setColor(QPalette::Disabled, QPalette::Text, colours.color(QPalette::Active, QPalette::Text));
  menu->setPalette(colours);
  for (QString fact : ChannelFacts(port_, channel)) menu->addAction(fact.replace('&', "&&"))->setEnabled(false);
  menu->popup(position);
}

}  // namespace qelora::clockview
