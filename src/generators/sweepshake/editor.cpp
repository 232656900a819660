#include "generators/sweepshake/editor.h"

#include <QBoxLayout>
#include <QButtonGroup>
#include <QGroupBox>
#include <QHeaderView>
#include <QLabel>
#include <QPushButton>
#include <QRadioButton>
#include <QStatusBar>

#include "frame/controls.h"
#include "generators/common/indicator_group.h"
#include "generators/common/tables.h"
#include "generators/sweepshake/band_table.h"
#include "generators/sweepshake/profile_chart.h"

namespace qelora::sweepshake {
namespace {

frame::CListCtrlEx* NewBandTable() {
  using enum frame::CListCtrlEx::Editor;
  constexpr int kRowsPerBand = 2;  // Points and intervals are in turn.
  auto* table = shaker::NewTable({{"N", 20},
                                  {"Частота, Гц", 80, kNumber},
                                  {"Виброускорение, g", 120, kNumber},
                                  {"Виброскорость, м/с", 120, kNumber},
                                  {"Виброперемещение, мм", 130, kNumber},
                                  {"Тип развёртки", 90, kOwner},
                                  {"Длительность, с", 100, kText},
                                  {"", 0, kNumber},
                                  {"Скорость", 110, kNumber},
                                  {"Макс. Крит., дБ", 100, kNumber},
                                  {"Макс. Норм., дБ", 100, kNumber},
                                  {"Мин. Норм., дБ", 100, kNumber},
                                  {"Мин. Крит., дБ", 100, kNumber}},
                                 "bands", kRowsPerBand);
  table->SetColumnCheck(kDurationColumn, [](const QString& text) { return ParseDuration(text).has_value(); });
  return table;
}

/// The buttons' identifiers are their places, and the first is checked.
QGroupBox* NewChoiceBox(const QString& title, const QStringList& choices, QButtonGroup& group) {
  auto* box = new QGroupBox(title);
  auto* layout = new QVBoxLayout(box);
  for (int index = 0; index < choices.size(); ++index) {
    auto* button = new QRadioButton(choices[index]);
    button->setChecked(index == 0);
    group.addButton(button, index);
    layout->addWidget(button);
  }
  return box;
}

}  // namespace

CSweepEditor::CSweepEditor(const shaker::SHAKERINFO& shaker, QWidget* parent)
    : QDialog(parent), shaker_(shaker), table_(NewBandTable()), chart_(shaker::NewChart()), status_(new QStatusBar) {
  setWindowTitle("Профиль виброиспытаний");
  SetUpFrequencyChart(*chart_);
  status_->setSizeGripEnabled(false);

  auto* buttons = new QHBoxLayout;
  const auto add_button = [&](const QString& text, const QString& name, const std::function<void()>& action) {
    auto* button = frame::Named(new QPushButton(text), name);
    button->setAutoDefault(false);
    buttons->addWidget(button);
    connect(button, &QPushButton::clicked, this, [this, action] {
      table_->EndEdit();
      action();
      FillTable();
    });
  };
  add_button("Добавить строку", "add_band", [this] {
    AddBand(bands_);
    table_->clearSelection();
  });
  add_button("Вставить строку", "insert_band", [this] { InsertBand(bands_, SelectedRow()); });
  add_button("Удалить строку", "delete_band", [this] { DeleteBand(bands_, SelectedRow()); });
  buttons->addStretch();
  add_button("Применить", "apply_profile", [this] { Apply(); });
  add_button("Отменить", "revert_profile", [this] { Revert(); });

  auto* upper = new QHBoxLayout;
  upper->addWidget(chart_, 1);
  upper->addLayout(BuildSideColumn());
  auto* layout = new QVBoxLayout(this);
  layout->addLayout(upper, 3);
  layout->addWidget(table_, 2);
  layout->addLayout(buttons);
  layout->addWidget(status_);
  resize(table_->horizontalHeader()->length() + 50, 680);

  connect(table_, &QTableWidget::cellClicked, this, &CSweepEditor::OnCellClicked);
  connect(table_, &frame::CListCtrlEx::CellEdited, this, [this](int row, int column) {
    const QString message = EditBandCell(bands_, row, column, table_->Text(row, column), shaker::EntryLimits(shaker_));
    if (!message.isEmpty()) status_->showMessage(message);
    FillTable();
  });
}

SweepProfile CSweepEditor::Profile() const {
  return {bands_, static_cast<int>(passes_->Value()), Direction{direction_->checkedId()}, percent_->Value()};
}

void CSweepEditor::Load(const SweepProfile& profile) {
  table_->EndEdit();
  snapshot_ = bands_ = profile.bands;
  passes_->SetValue(static_cast<float>(profile.passes));
  direction_->button(static_cast<int>(profile.direction))->setChecked(true);
  percent_->SetValue(static_cast<float>(profile.level_percent));
  FillTable();
}

QLayout* CSweepEditor::BuildSideColumn() {
  unit_ = new QButtonGroup(this);
  direction_ = new QButtonGroup(this);
  passes_ = frame::Named(shaker::NewLamp({.positions = 4, .decimals = 0, .min = 1}, 1), "passes");
  percent_ = frame::Named(shaker::NewLamp({.positions = 4, .decimals = 1, .max = 100}, 100), "level_percent");
  connect(unit_, &QButtonGroup::idToggled, this, [this](int, bool is_checked) {
    if (is_checked) Redraw();
  });
  connect(percent_, &activex::CLampctlCtrl::Modify, this, &CSweepEditor::Redraw);

  auto* column = new QVBoxLayout;
  column->addWidget(NewChoiceBox("График", {"Ускорение", "Скорость", "Перемещение"}, *unit_));
  column->addWidget(NewChoiceBox("Направление", {"Прямое", "Обратное", "Туда-сюда"}, *direction_));
  column->addWidget(new QLabel("Количество проходов"));
  column->addWidget(passes_);
  column->addWidget(new QLabel("Эквализация, %%"));
  column->addWidget(percent_);
  column->addStretch();
  return column;
}

void CSweepEditor::OnCellClicked(int row, int column) {
  if (column != kLawColumn || row % 2 == 0) return;
  shaker::OpenChoiceMenu(*this, {"Лог", "Лин"}, [this, row](int index) {
    SetIntervalLaw(bands_, row, index == 0);
    FillTable();
  });
}

void CSweepEditor::Apply() {
  SweepProfile profile = Profile();
  profile.level_percent = 100;
  if (const std::optional<QString> message = CheckAgainstShaker(profile, shaker::EntryLimits(shaker_))) {
    return status_->showMessage(*message);
  }
  snapshot_ = bands_;
  Close();
}

void CSweepEditor::Revert() {
  if (!snapshot_.empty()) bands_ = snapshot_;
  Close();
}

void CSweepEditor::Close() {
  status_->clearMessage();
  unit_->button(static_cast<int>(Quantity::kAcceleration))->setChecked(true);
  accept();
}

int CSweepEditor::SelectedRow() const {
  return table_->selectionModel()->selectedRows().value(0).row();
}

void CSweepEditor::FillTable() {
  shaker::FillTable(*table_, BandRows(bands_));
  Redraw();
}

void CSweepEditor::Redraw() {
  DrawPreview(*chart_, Profile(), Quantity{unit_->checkedId()});
}

}  // namespace qelora::sweepshake
