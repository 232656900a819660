#include "generators/shockburst/editor.h"

#include <QBoxLayout>
#include <QButtonGroup>
#include <QComboBox>
#include <QLabel>
#include <QPushButton>
#include <QRadioButton>

#include "frame/controls.h"
#include "generators/common/tables.h"

namespace qelora::shockburst {
namespace {

using shaker::ValueRange;

struct ModeView {
  QString button;
  QString caption;
  QStringList columns;
};

/// By mode.
const ModeView kModeViews[] = {{"Дисперия",
                                "Распределение дисперсий ускорения по частоте",
                                {"N", "Частота 1, Гц", "Частота 2, Гц", "Дисперсия, %"}},
                               {"Ударный спектр", "Параметры ударного спектра", {"N", "Частота, Гц", "Ускорение, %1"}},
                               {"Спектральная плотность",
                                "Спектральная плотность мощности ускорения",
                                {"N", "Частота 1, Гц", "Частота 2, Гц", "СПМУ, g^2/Гц"}}};

template <typename Row>
std::vector<QStringList> RowTexts(const std::vector<Row>& table) {
  std::vector<QStringList> rows;
  for (const Row& row : table) {
    QStringList cells{QString::number(rows.size() + 1)};
    for (const auto column : Row::kColumns) cells << QString::number(row.*column);
    rows.push_back(cells);
  }
  return rows;
}

}  // namespace

CShockburstEditor::CShockburstEditor(const shaker::SHAKERINFO& shaker, const shaker::ChannelSetup& channels,
                                     QWidget* parent)
    : ShockProfileEditor(shaker, parent), channels_(channels) {
  auto* columns = new QHBoxLayout;
  columns->addLayout(BuildFields());
  columns->addLayout(BuildTable(), 1);
  auto* bottom = new QHBoxLayout;
  bottom->addStretch();
  AddClosingButtons(*bottom);
  auto* layout = new QVBoxLayout(this);
  layout->addLayout(columns);
  layout->addLayout(bottom);
  resize(860, 500);
}

void CShockburstEditor::Load(const BURSTPROFILE& profile, const QString& unit) {
  table_->EndEdit();
  working_ = profile;
  AssumeUnit(unit);
  ListChannels();
  Apply();
}

void CShockburstEditor::ScaleAccelerations(double factor) {
  for (BURSTPROFILE* profile : {&applied_, &working_}) {
    profile->amplitude = static_cast<float>(factor * profile->amplitude);
    for (SRSPOINT& point : profile->srs) point.acceleration = static_cast<float>(factor * point.acceleration);
    if (profile->mode == Mode::kDensity) DeriveDispersion(*profile, unit());  // It is in g²/Hz on every sensor.
  }
}

void CShockburstEditor::Apply() {
  table_->EndEdit();
  DeriveDispersion(working_, unit());
  ShowProfile();
  applied_ = working_;
}

void CShockburstEditor::Revert() {
  working_ = applied_;
  ListChannels();
  ShowProfile();
}

void CShockburstEditor::ShowProfile() {
  LimitProfile(working_);
  burst_->SetLabel(amplitude_, "Амплитуда удара (макс.), " + unit());
  ShowFields();
  ShowTable();
}

template <typename Function>
void CShockburstEditor::ChangeTable(Function change) {
  table_->EndEdit();
  WithTable(working_, working_.mode, change);
  table_->clearSelection();
  ShowTable();
}

QLayout* CShockburstEditor::BuildFields() {
  constexpr shaker::IndicatorFormat kTime{5, 1};
  constexpr shaker::IndicatorFormat kFrequency{6, 1};
  BURSTPROFILE& p = working_;
  burst_ = new shaker::IndicatorGroup("Параметры удара");
  AddField(*burst_, "Длительность удара, мс", "duration", kTime, p.duration_ms, [&p] {
    return ValueRange{0, p.period_ms};
  });
  amplitude_ =
      AddField(*burst_, {}, "amplitude", {6, 2}, p.amplitude, [this] { return FieldRange(working_.amplitude); });
  AddField(*burst_, "Период следования ударов, мс", "period", kTime, p.period_ms, [] { return kPeriodRange; });
  AddField(*burst_, "Общее количество ударов", "count", {5, 0}, p.count, [] { return kCountRange; });
  AddField(*burst_, "Время нарастания, мс", "rise", kTime, p.rise_ms, [&p] {
    return ValueRange{0, p.duration_ms - p.fall_ms};
  });
  AddField(*burst_, "Время спада, мс", "fall", kTime, p.fall_ms, [&p] { return ValueRange{0, p.duration_ms}; });

  auto* control = new QGroupBox("Контрольный канал");
  control->setFont(burst_->font());
  control_ = frame::Named(new QComboBox, "control_channel");
  (new QVBoxLayout(control))->addWidget(control_);
  connect(control_, &QComboBox::activated, this, [this](int index) {
    working_.control_id = candidates_.at(index).id;
    SetUnit(candidates_[index].unit);
    ShowProfile();
  });

  auto* generator = new shaker::IndicatorGroup("Параметры генератора");
  AddField(*generator, "Нижняя частота пропускания, Гц", "low_frequency", kFrequency, p.low_hz, [&p] {
    return ValueRange{0, p.high_hz};
  });
  AddField(*generator, "Верхняя частота пропускания, Гц", "high_frequency", kFrequency, p.high_hz, [&p] {
    return ValueRange{p.low_hz, kFrequencyRange.max};
  });
  auto* response = new shaker::IndicatorGroup("Измерение АЧХ");
  AddField(*response, "Напряжение при измерении АЧХ, мВ", "noise_voltage", {5, 1}, p.noise_mv,
           [] { return kNoiseVoltageRange; });
  AddField(*response, "Время измерения АЧХ, с", "noise_duration", {4, 0}, p.noise_duration_s,
           [] { return kNoiseDurationRange; });

  auto* layout = new QVBoxLayout;
  for (QGroupBox* group : std::initializer_list<QGroupBox*>{burst_, control, generator, response}) {
    group->setMinimumWidth(340 * logicalDpiX() / 96);
    layout->addWidget(group);
  }
  return layout;
}

QLayout* CShockburstEditor::BuildTable() {
  auto* modes = new QHBoxLayout;
  mode_ = new QButtonGroup(this);
  for (int mode = 0; const ModeView& view : kModeViews) {
    auto* button = frame::Named(new QRadioButton(view.button), QString("mode_%1").arg(mode));
    mode_->addButton(button, mode++);
    modes->addWidget(button);
  }
  connect(mode_, &QButtonGroup::idClicked, this, [this](int mode) {
    table_->EndEdit();
    working_.mode = Mode{mode};
    ChangeTable([](auto& table) { table = ValidRows(table); });
  });

  const shaker::TableColumn number{"", 120, frame::CListCtrlEx::Editor::kNumber};
  table_ = shaker::NewTable({{"N", 20}, number, number, number}, "bands");
  table_->SetOptions({.edits_on_double_click = true, .stores_decimal_point = true, .has_row_colors = true});
  connect(table_, &frame::CListCtrlEx::CellEdited, this, &CShockburstEditor::OnCellEdited);

  auto* buttons = new QHBoxLayout;
  const auto add_button = [&](const QString& text, const QString& name, auto change) {
    auto* button = frame::Named(new QPushButton(text), name);
    button->setAutoDefault(false);
    buttons->addWidget(button);
    connect(button, &QPushButton::clicked, this, [this, change] { ChangeTable(change); });
    return button;
  };
  add_button("Добавить строку", "add_row",
             [](auto& table) { table.resize(std::min(table.size() + 1, kMostTableRows)); });
  add_button("Удалить строку", "delete_row", [this](auto& table) {
    const int selected = table_->selectionModel()->selectedRows().value(0).row();
    if (!table.empty()) table.erase(selected < 0 ? table.end() - 1 : table.begin() + selected);
  });
  normalise_ = add_button("Привести к 100%", "normalise", [this](auto&) { NormalizeDispersion(working_.dispersion); });

  table_caption_ = frame::Named(new QLabel, "table_caption");
  auto* layout = new QVBoxLayout;
  layout->addLayout(modes);
  layout->addWidget(table_caption_);
  layout->addWidget(table_, 1);
  layout->addLayout(buttons);
  return layout;
}

void CShockburstEditor::ListChannels() {
  candidates_ = channels_.WorkingRows();
  control_->clear();
  for (const shaker::CHANNELINFO& sensor : candidates_) control_->addItem(sensor.name);
  const auto control = std::ranges::find(candidates_, working_.control_id, &shaker::CHANNELINFO::id);
  const bool has_control = control != candidates_.end();
  control_->setCurrentIndex(has_control ? static_cast<int>(control - candidates_.begin()) : -1);
  if (has_control) SetUnit(control->unit);
}

void CShockburstEditor::ShowTable() {
  const int mode = static_cast<int>(working_.mode);
  const ModeView& view = kModeViews[mode];
  mode_->button(mode)->setChecked(true);
  table_caption_->setText(view.caption);
  normalise_->setEnabled(working_.mode == Mode::kDispersion);
  table_->setHorizontalHeaderLabels(QStringList(view.columns).replaceInStrings("%1", unit()));
  table_->setColumnHidden(table_->columnCount() - 1, view.columns.size() < table_->columnCount());
  WithTable(working_, working_.mode, [this](const auto& table) { shaker::FillTable(*table_, RowTexts(table)); });
}

void CShockburstEditor::OnCellEdited(int row, int column) {
  WithTable(working_, working_.mode, [&]<typename Row>(std::vector<Row>& table) {
    table.at(row).*Row::kColumns.at(column - 1) = static_cast<float>(table_->Number(row, column));
  });
  Apply();
}

}  // namespace qelora::shockburst
