#include "registration/autolog/windows/profile.h"

#include <QHeaderView>
#include <QMenu>
#include <QVBoxLayout>

#include "frame/dialog_buttons.h"
#include "platform/decimal_text.h"
#include "platform/numbers.h"
#include "platform/text.h"
#include "registration/autolog/windows/form_parts.h"
#include "server/pathctl/suite_files.h"

namespace qelora::autolog {
namespace {

using qxadc::kSlotsInGroup;

/// A group's title stands above its slots.
constexpr int kGroupRows = kSlotsInGroup + 1;
constexpr QColor kSlotColor(0xFF, 0x80, 0x80);
constexpr QColor kActiveColor(0xC0, 0xFF, 0xC0);
constexpr int kIcpSupply = 2;

int RowOfSlot(int slot) {
  return slot / kSlotsInGroup * kGroupRows + slot % kSlotsInGroup + 1;
}

std::optional<int> SlotOfRow(int row) {
  if (row < 0 || row % kGroupRows == 0) return std::nullopt;
  return row / kGroupRows * kSlotsInGroup + row % kGroupRows - 1;
}

}  // namespace

profile::profile(Worker& worker, RecorderEntry recorder, QWidget* parent)
    : QDialog(parent), worker_(worker), recorder_(std::move(recorder)) {
  setWindowTitle("Профили датчиков");
  LayOutGrid();
  auto* layout = new QVBoxLayout(this);
  layout->addWidget(grid_);
  layout->addWidget(frame::NewDialogButtons(*this, "Сохранить", "Выход"));
  connect(grid_, &QTableWidget::cellDoubleClicked, this, &profile::Activate);
  connect(grid_, &QWidget::customContextMenuRequested, this, &profile::OfferSensors);
  Exchange(&Session::ReadSensors);
}

void profile::accept() {
  if (!grid_->isEnabled()) return;
  Exchange([profiles = profiles_](Session& session) {
    session.WriteSensors(profiles);
    return session.ReadSensors();
  });
}

void profile::LayOutGrid() {
  const QStringList headers = {
      "№",   "Чувствительность", "Единицы измерения", "Коэффициент усиления", "Предварительный усилитель", "Дб",
      "АЧХ", "Смещение нуля",    "Название"};
  const QStringList groups = {"Шумомер", "Виброметр", "Регистратор"};
  grid_->setObjectName("sensors");
  grid_->setRowCount(groups.size() * kGroupRows);
  grid_->setColumnCount(headers.size());
  grid_->setHorizontalHeaderLabels(QStringList(headers).replaceInStrings(" ", "\n"));
  grid_->setEditTriggers(QTableWidget::NoEditTriggers);
  grid_->setSelectionMode(QTableWidget::NoSelection);
  grid_->setContextMenuPolicy(Qt::CustomContextMenu);
  grid_->verticalHeader()->hide();
  grid_->verticalHeader()->setDefaultSectionSize(fontMetrics().height() * 3 / 2);
  grid_->horizontalHeader()->setSectionResizeMode(QHeaderView::ResizeToContents);
  grid_->horizontalHeader()->setStretchLastSection(true);
  for (int row = 0; row < grid_->rowCount(); ++row) {
    for (int column = 0; column < headers.size(); ++column) {
      grid_->setItem(row, column, new QTableWidgetItem);
      grid_->item(row, column)->setTextAlignment(Qt::AlignCenter);
    }
    const bool is_slot = SlotOfRow(row).has_value();
    grid_->item(row, is_slot ? 0 : 1)->setText(is_slot ? QString::number(row % kGroupRows) : groups[row / kGroupRows]);
  }
  grid_->setMinimumSize(fontMetrics().horizontalAdvance('0') * 120,
                        grid_->verticalHeader()->length() + 3 * fontMetrics().height());
  ShowActive({});
}

void profile::Exchange(std::function<SensorProfiles(Session&)> job) {
  setCursor(Qt::WaitCursor);
  grid_->setEnabled(false);
  const auto take = [this](const SensorProfiles& read) {
    for (int slot = 0; slot < kSensorSlots; ++slot) {
      if (!read.records[slot]) continue;
      profiles_.records[slot] = read.records[slot];
      ShowSlot(slot);
    }
    ShowActive(read.active);
    grid_->setEnabled(true);
    unsetCursor();
  };
  worker_.Fetch<SensorProfiles>(recorder_, std::move(job), this, take, Worker::AtClose::kFinish);
}

void profile::ShowSlot(int slot, const QString& response) {
  using platform::FormatNumber;
  const qxadc::SensorRecord& record = *profiles_.records[slot];
  const QStringList cells = {
      platform::DecimalText(record.sensitivity),    platform::ReadField(record.unit),
      FormatNumber(u"%7.2f", record.amplification), record.preamplifier != 0 ? QString::number(kIcpSupply) : "Нет",
      platform::DecimalText(record.reference),      response,
      FormatNumber(u"%7.1f", record.shift),         platform::ReadField(record.name)};
  for (int cell = 0; cell < cells.size(); ++cell)
    grid_->item(RowOfSlot(slot), cell + 1)->setText(cells[cell].trimmed());
}

void profile::ShowActive(std::optional<int> active) {
  for (int slot = 0; slot < kSensorSlots; ++slot) {
    for (int column = 1; column < grid_->columnCount(); ++column) {
      grid_->item(RowOfSlot(slot), column)->setBackground(slot == active ? kActiveColor : kSlotColor);
    }
  }
}

void profile::Activate(int row) {
  const auto slot = SlotOfRow(row);
  if (!slot) return;
  worker_.Fetch<std::optional<int>>(
      recorder_, [slot](Session& session) { return session.ActivateSensor(*slot); }, this,
      [this](std::optional<int> active) { ShowActive(active); }, Worker::AtClose::kFinish);
}

void profile::OfferSensors(const QPoint& place) {
  const auto slot = SlotOfRow(grid_->rowAt(place.y()));
  if (!slot) return;
  auto* menu = new QMenu(this);
  menu->setAttribute(Qt::WA_DeleteOnClose);
  for (const auto& sensor : formats::ReadSensors(pathctl::ConfigPath(formats::kSensorsConfigName)).sensors) {
    menu->addAction(QString(sensor.name).replace('&', "&&"), this, [this, slot, sensor] { Fill(*slot, sensor); });
  }
  menu->popup(grid_->viewport()->mapToGlobal(place));
}

void profile::Fill(int slot, const formats::SensorRecord& sensor) {
  qxadc::SensorRecord record{.preamplifier = sensor.preamplifier == kIcpSupply,
                             .sensitivity = sensor.sense,
                             .shift = sensor.shift,
                             .reference = sensor.reference,
                             .amplification = sensor.amplify};
  platform::WriteField(record.name, sensor.name);
  platform::WriteField(record.unit, sensor.unit);
  profiles_.records[slot] = record;
  ShowSlot(slot, sensor.afch);
}

}  // namespace qelora::autolog
