#include "journal/faultbook/journal_list.h"

#include <QHeaderView>
#include <QRegularExpression>

#include "journal/faultbook/icons.h"

namespace qelora::faultbook {
namespace {

constexpr int kIconPixels = 30;
constexpr int kIconColumnPixels = 37;
constexpr int kCellMarginsPixels = 10;

constexpr struct {
  JournalList::Column column;
  const char* heading;
  QString JournalEvent::*text;
  double share_of_width;
  const char* widest_line;  ///< Of the texts that must not be cut. A row has two lines.
} kTextColumns[] = {
    {JournalList::kType, "Вид", &JournalEvent::type_name, 0.13, "Успешное выполнение"},
    {JournalList::kTime, "Время", &JournalEvent::date, 0.15, "00.00.0000"},
    {JournalList::kSource, "Источник", &JournalEvent::source, 0.10, "straingauge.exe"},
    {JournalList::kMessage, "Событие", &JournalEvent::message, 0.53, ""},
};

/// A text that sorts as the event does. A date that cannot be read comes before all others.
QString SortKey(const JournalEvent& event, JournalList::Column column) {
  if (column != JournalList::kTime) return (event.*kTextColumns[column - JournalList::kType].text).toCaseFolded();
  static const QRegularExpression kDate(R"(^\s*(\d\d?)\.(\d\d?)\.(\d{4})\s+(\d\d?):(\d\d?):(\d\d?))");
  const QRegularExpressionMatch date = kDate.match(event.date);
  QString key;
  for (const int part : {3, 2, 1, 4, 5, 6}) key += date.captured(part).rightJustified(2, '0');
  return key;
}

}  // namespace

JournalList::JournalList(QWidget* parent) : QTableWidget(0, kMessage + 1, parent) {
  QStringList headings = {""};
  for (const auto& column : kTextColumns) headings << column.heading;
  setHorizontalHeaderLabels(headings);
  horizontalHeader()->setDefaultAlignment(Qt::AlignLeft | Qt::AlignVCenter);
  horizontalHeader()->setHighlightSections(false);
  verticalHeader()->hide();
  verticalHeader()->setDefaultSectionSize(std::max(kIconPixels, 2 * fontMetrics().lineSpacing()) + 4);
  setIconSize({kIconPixels, kIconPixels});
  setSelectionBehavior(SelectRows);
  setEditTriggers(NoEditTriggers);
  setTabKeyNavigation(false);
  connect(horizontalHeader(), &QHeaderView::sectionClicked, this, [this](int section) {
    SortBy(std::max(static_cast<Column>(section), kType));
    descending_ = !descending_;
  });
}

void JournalList::ShowEvents(std::vector<JournalEvent> events) {
  events_ = std::move(events);
  notice_.clear();
  SortBy(kTime);
  scrollToTop();
}

void JournalList::ShowNotice(const QString& notice) {
  ShowEvents({});
  notice_ = notice;
  viewport()->update();
}

void JournalList::resizeEvent(QResizeEvent* event) {
  QTableWidget::resizeEvent(event);
  // A scroll bar that comes or goes must not undo the widths that the user has dragged.
  if (width() == std::exchange(fitted_width_, width())) return;
  setColumnWidth(kIcon, kIconColumnPixels);
  // In a narrow window the messages give way to the other columns.
  int borrowed = 0;
  for (const auto& column : kTextColumns) {
    const auto share = static_cast<int>(column.share_of_width * width());
    const int needed = fontMetrics().horizontalAdvance(column.widest_line) + kCellMarginsPixels;
    setColumnWidth(column.column, std::max(share, needed));
    borrowed += std::max(needed - share, 0);
  }
  setColumnWidth(kMessage, columnWidth(kMessage) - borrowed);
}

void JournalList::paintEvent(QPaintEvent* event) {
  QTableWidget::paintEvent(event);
  QPainter(viewport()).drawText(viewport()->rect(), Qt::AlignCenter, notice_);
}

void JournalList::SortBy(Column column) {
  // Of events with equal keys, the one later in the file is the older.
  std::vector<std::pair<QString, const JournalEvent*>> order;
  for (auto event = events_.crbegin(); event != events_.crend(); ++event) {
    order.emplace_back(SortKey(*event, column), &*event);
  }
  std::ranges::stable_sort(order, {}, [](const auto& entry) { return entry.first; });
  if (descending_) std::ranges::reverse(order);

  clearSelection();
  setRowCount(static_cast<int>(order.size()));
  for (int row = 0; row < rowCount(); ++row) FillRow(row, *order[row].second);
}

void JournalList::FillRow(int row, const JournalEvent& event) {
  QIcon& icon = icons_[event.type];
  if (icon.isNull()) icon = EventIcon(event.type);
  setItem(row, kIcon, new QTableWidgetItem(icon, {}));
  for (const auto& column : kTextColumns) {
    auto* item = new QTableWidgetItem((event.*column.text).trimmed());
    item->setToolTip(item->text());
    setItem(row, column.column, item);
  }
}

}  // namespace qelora::faultbook
