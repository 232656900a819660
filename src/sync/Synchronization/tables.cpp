#include "sync/Synchronization/tables.h"

#include <QComboBox>
#include <QHeaderView>
#include <QKeyEvent>
#include <QStyle>
#include <algorithm>
#include <iterator>
#include <utility>

#include "frame/controls.h"
#include "sync/Synchronization/engine.h"

namespace qelora::synchronization {
namespace {

constexpr QColor kAnswering(0xC0, 0xFF, 0xC0);
constexpr QColor kSilent(0xFF, 0x80, 0x80);
constexpr QColor kOddSatelliteRow(0xF8, 0xF8, 0xF8);
constexpr int kShownDeviceRows = 5;
constexpr int kNumberWidth = 30;
constexpr int kReceiverWidth = 135;

constexpr struct {
  const char* title;
  int width;
  const char* tool_tip;
} kDeviceColumns[] = {
    {"№", kNumberWidth, "Номер входного порта"},
    {"Входной порт", 110, "Входной порт для приема NMEA потока"},
    {"Время", 130, "Текущее время"},
    {"GPS", 40, "Возможность синхронизации по GPS"},
    {"PTP", 40, "Возможность синхронизации по PTP"},
    {"Запись", 50, "Источник для записи входного NMEA потока в сервер данных"},
    {"Вых. порт", 70, "Выходной порт для записи входного NMEA потока"},
};

/// Lies over a cell while it is open.
class CellList : public QComboBox {
 public:
  using QComboBox::QComboBox;

  void hidePopup() override {
    QComboBox::hidePopup();
    parentWidget()->setFocus();
    hide();
  }
};

QString OutputName(int port) {
  return port == 0 ? "Нет" : "COM" + QString::number(port);
}

QString SatelliteText(const Satellite& satellite) {
  return QString("PRN = %1, SNR = %2 дБ").arg(satellite.prn).arg(satellite.snr_db);
}

/// Numbers the rows in the first column, and gives every other cell an empty text.
void MakeReport(QTableWidget& table) {
  table.setSelectionMode(QAbstractItemView::NoSelection);
  table.setEditTriggers(QAbstractItemView::NoEditTriggers);
  table.setWordWrap(false);
  table.setTabKeyNavigation(false);
  table.verticalHeader()->hide();
  table.verticalHeader()->setMinimumSectionSize(0);
  table.verticalHeader()->setDefaultSectionSize(table.fontMetrics().height() + 4);
  table.horizontalHeader()->setSectionsClickable(false);
  for (int row = 0; row < table.rowCount(); ++row) {
    for (int column = 0; column < table.columnCount(); ++column) {
      auto* item = new QTableWidgetItem(column == 0 ? QString::number(row + 1) : QString(""));
      item->setFlags(Qt::ItemIsEnabled);
      table.setItem(row, column, item);
    }
  }
}

/// At least that wide, and wide enough for its title, its cells and the longest text that it will get.
void FitColumn(QTableWidget& table, int column, int least, const QString& longest = {}) {
  constexpr int kPadding = 12;
  table.resizeColumnToContents(column);
  const int for_longest = table.fontMetrics().horizontalAdvance(longest) + kPadding;
  table.setColumnWidth(column, std::max({least, table.columnWidth(column), for_longest}));
}

}  // namespace

CDeviceTable::CDeviceTable(std::span<const SyncSourceRow> rows)
    : QTableWidget(static_cast<int>(rows.size()), kColumns),
      rows_(rows),
      answered_(rows.size(), true),
      output_list_(frame::Named(new CellList(viewport()), "output_port")) {
  MakeReport(*this);
  output_list_->hide();
  output_list_->addItem(OutputName(0), 0);
  for (int row = 0; row < rowCount(); ++row) {
    item(row, kNumber)->setFlags(Qt::ItemIsEnabled | Qt::ItemIsUserCheckable);
    item(row, kName)->setText(rows[row].Title());
    item(row, kGps)->setText(rows[row].has_gps ? "+" : "");
    for (const int column : {kGps, kPtp, kRecord}) item(row, column)->setTextAlignment(Qt::AlignCenter);
    if (rows[row].is_serial_port) output_list_->addItem(rows[row].name, rows[row].port_number);
    ColourRow(row);
  }
  ShowSettings(settings_);
  for (int column = 0; const auto& [title, width, tool_tip] : kDeviceColumns) {
    setHorizontalHeaderItem(column, new QTableWidgetItem(title));
    horizontalHeaderItem(column)->setToolTip(tool_tip);
    FitColumn(*this, column, width, column == kTime ? "00.00.0000 00:00:00" : "");
    ++column;
  }
  const int scroll_bar = rowCount() > kShownDeviceRows ? style()->pixelMetric(QStyle::PM_ScrollBarExtent) : 0;
  setMinimumWidth(horizontalHeader()->length() + scroll_bar + 2 * frameWidth());
  setFixedHeight(horizontalHeader()->sizeHint().height() + kShownDeviceRows * rowHeight(0) + 2 * frameWidth());
  horizontalHeader()->setStretchLastSection(true);

  connect(this, &QTableWidget::itemChanged, this, &CDeviceTable::OnItemChanged);
  connect(this, &QTableWidget::cellClicked, this, [this](int row, int column) {
    Select(row);
    if (column == kRecord) emit RecordSourceChosen(row);
    if (column == kOutput) ShowOutputPortCombo(row);
  });
  connect(output_list_, &QComboBox::activated, this,
          [this] { emit OutputPortChosen(selected_row_, output_list_->currentData().toInt()); });
}

void CDeviceTable::ShowSettings(const SyncSettings& settings) {
  settings_ = settings;
  for (int row = 0; row < rowCount(); ++row) {
    item(row, kNumber)->setCheckState(IsInput(settings, rows_[row]) ? Qt::Checked : Qt::Unchecked);
    item(row, kRecord)->setText(row == settings.record_source_row ? "+" : "");
    item(row, kOutput)->setText(OutputName(settings.output_port[row]));
  }
}

void CDeviceTable::ShowState(int row, const SourceState& state) {
  if (item(row, kTime)->text() != state.texts.time) item(row, kTime)->setText(state.texts.time);
  if (rows_[row].has_ptp) {
    using qxadc::PtpRole;
    item(row, kPtp)->setText(state.role == PtpRole::kSlave ? "S" : state.role == PtpRole::kMaster ? "M" : "+");
  }
  if (answered_[row] == state.answered) return;
  answered_[row] = state.answered;
  ColourRow(row);
}

void CDeviceTable::keyPressEvent(QKeyEvent* event) {
  if (event->key() == Qt::Key_Up) return Select(std::max(selected_row_ - 1, 0));
  if (event->key() == Qt::Key_Down) return Select(std::min(selected_row_ + 1, rowCount() - 1));
  if (event->key() == Qt::Key_Space)
    return emit InputSwitched(selected_row_, !IsInput(settings_, rows_[selected_row_]));
  event->ignore();
}

void CDeviceTable::Select(int row) {
  ColourRow(std::exchange(selected_row_, row));
  ColourRow(row);
  setCurrentCell(row, kNumber);
  emit RowSelected(row);
}

void CDeviceTable::OnItemChanged(QTableWidgetItem* item) {
  const bool ticked = item->checkState() == Qt::Checked;
  if (item->column() != kNumber || ticked == IsInput(settings_, rows_[item->row()])) return;
  Select(item->row());
  emit InputSwitched(item->row(), ticked);
}

void CDeviceTable::ShowOutputPortCombo(int row) {
  output_list_->setCurrentIndex(std::max(output_list_->findData(settings_.output_port[row]), 0));
  output_list_->setGeometry(visualItemRect(item(row, kOutput)));
  output_list_->show();
  output_list_->setFocus();
  output_list_->showPopup();
}

void CDeviceTable::ColourRow(int row) {
  const QSignalBlocker no_edit(this);
  for (int column = 0; column < kColumns; ++column) {
    const bool marked = column == kNumber && row == selected_row_;
    item(row, column)->setBackground(marked ? palette().highlight() : QBrush(answered_[row] ? kAnswering : kSilent));
  }
}

CSatelliteTable::CSatelliteTable(const QStringList& receivers)
    : QTableWidget(kListedSatellites, static_cast<int>(receivers.size()) + 1), shown_(receivers.size()) {
  MakeReport(*this);
  setHorizontalHeaderLabels(QStringList("#") + receivers);
  setAlternatingRowColors(true);
  QPalette colours = palette();
  colours.setColor(QPalette::Base, Qt::white);
  colours.setColor(QPalette::AlternateBase, kOddSatelliteRow);
  setPalette(colours);
  FitColumn(*this, 0, kNumberWidth);
  for (int column = 1; column < columnCount(); ++column) {
    FitColumn(*this, column, kReceiverWidth, SatelliteText({.prn = 100, .snr_db = 40}));
  }
}

void CSatelliteTable::UpdateSatelliteColumn(int receiver, std::span<const Satellite> satellites) {
  std::vector<Satellite> heard;
  std::ranges::copy_if(satellites, std::back_inserter(heard), &Satellite::snr_db);
  std::ranges::stable_sort(heard, {}, &Satellite::prn);
  const auto reads_alike = [](const Satellite& a, const Satellite& b) {
    return a.prn == b.prn && a.snr_db == b.snr_db;
  };
  if (std::ranges::equal(heard, shown_[receiver], reads_alike)) return;
  shown_[receiver] = heard;
  for (int row = 0; row < rowCount(); ++row) {
    item(row, receiver + 1)->setText(row < std::ssize(heard) ? SatelliteText(heard[row]) : QString());
  }
}

}  // namespace qelora::synchronization
