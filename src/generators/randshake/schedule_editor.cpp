#include "generators/randshake/schedule_editor.h"

#include <QBoxLayout>
#include <QGroupBox>
#include <QLabel>
#include <QPushButton>
#include <algorithm>

#include "frame/controls.h"
#include "generators/common/report_texts.h"
#include "generators/randshake/numbered_table.h"
#include "platform/numbers.h"

namespace qelora::randshake {
namespace {

enum StageColumn { kNumberColumns = 2, kEndTime = kNumberColumns, kDuration, kPercent, kDecibels, kTransition };

constexpr char kAbrupt[] = "резко";
constexpr char kSmooth[] = "плавно";

frame::CListCtrlEx* NewStageTable() {
  using enum frame::CListCtrlEx::Editor;
  return shaker::NewTable({{"цвет", 0},
                           {"N", 30},
                           {"время", 80},
                           {"интервал, с", 80, kNumber},
                           {"уровень, %", 80, kNumber},
                           {"уровень, дБ", 80, kNumber},
                           {"переход", 66, kOwner}},
                          "stages");
}

QString TenthsText(double value) {
  return platform::FormatNumber(u"%.1f", value);
}

}  // namespace

CRSXSchedule::CRSXSchedule(RandomProfile& profile, QWidget* parent)
    : QDialog(parent), profile_(profile), table_(NewStageTable()), total_(frame::Named(new QLabel, "schedule_total")) {
  setWindowTitle("Расписание виброиспытаний");
  auto* group = new QGroupBox("Таблица расписания виброиспытаний");
  auto* group_layout = new QVBoxLayout(group);
  group_layout->addWidget(table_, 1);
  group_layout->addWidget(total_);

  auto* buttons = new QHBoxLayout;
  buttons->addWidget(NewEditorButton(*this, "Добавить строку", "add_stage", [this] {
    AddNumberedRow(*table_, kNumberColumns, {"", "0", "100", "0", kSmooth});
    UpdateTotals();
  }));
  buttons->addWidget(NewEditorButton(*this, "Удалить строку", "delete_stage", [this] {
    DeleteNumberedRow(*table_, kNumberColumns);
    UpdateTotals();
  }));
  buttons->addStretch();
  buttons->addWidget(NewEditorButton(*this, "Применить", "apply_schedule", [this] { StoreSchedule(); }));
  buttons->addWidget(NewEditorButton(*this, "Отменить", "revert_schedule", [this] { reject(); }));

  auto* layout = new QVBoxLayout(this);
  layout->addWidget(group, 1);
  layout->addLayout(buttons);
  resize(540, 400);

  connect(table_, &frame::CListCtrlEx::CellEdited, this, &CRSXSchedule::OnCellEdited);
  connect(table_, &QTableWidget::cellClicked, this, [this](int row, int column) {
    if (column != kTransition) return;
    shaker::OpenChoiceMenu(*this, {kAbrupt, kSmooth}, [this, row](int index) {
      table_->SetText(row, kTransition, index == 0 ? kAbrupt : kSmooth);
    });
  });
  LoadSchedule();
}

void CRSXSchedule::LoadSchedule() {
  table_->EndEdit();
  table_->setRowCount(0);
  for (const auto& [duration_s, percent, is_smooth] : profile_.stages) {
    AddNumberedRow(*table_, kNumberColumns,
                   {"", TenthsText(duration_s), TenthsText(percent),
                    platform::FormatNumber(u"%f", LevelDecibels(percent / 100)), is_smooth ? kSmooth : kAbrupt});
  }
  UpdateTotals();
}

RandomProfile CRSXSchedule::Edited() const {
  RandomProfile edited = profile_;
  edited.stages.clear();
  for (int row = 0; row < table_->rowCount(); ++row) {
    edited.stages.push_back({table_->Number(row, kDuration), table_->Number(row, kPercent),
                             table_->Text(row, kTransition).compare(kAbrupt, Qt::CaseInsensitive) != 0});
  }
  TidyTables(edited);
  return edited;
}

void CRSXSchedule::StoreSchedule() {
  profile_ = Edited();
  LoadSchedule();
  accept();
}

void CRSXSchedule::OnCellEdited(int row, int column) {
  if (column == kDuration) return UpdateTotals();
  const double typed = table_->Number(row, column);
  // No level is above 0 dB, so its minus need not be typed.
  const double share =
      column == kPercent ? std::clamp(typed / 100, 0.0, 1.0) : LevelShare(std::max(-std::abs(typed), kLeastLevelDb));
  table_->SetText(row, kPercent, TenthsText(100 * share));
  // Of the level that will run, which is a whole number of tenths of a percent.
  table_->SetText(row, kDecibels, TenthsText(LevelDecibels(table_->Number(row, kPercent) / 100)));
}

void CRSXSchedule::UpdateTotals() {
  double total_s = 0;
  for (int row = 0; row < table_->rowCount(); ++row) {
    total_s += std::max(table_->Number(row, kDuration), 0.0);
    table_->SetText(row, kEndTime, shaker::DurationText(total_s));
  }
  total_->setText("Суммарное время испытаний " + shaker::DurationText(total_s));
}

}  // namespace qelora::randshake
