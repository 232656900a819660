#include "generators/Shock/editor.h"

#include <QBoxLayout>
#include <QButtonGroup>
#include <QCheckBox>
#include <QComboBox>
#include <QLabel>
#include <QRadioButton>

#include "frame/controls.h"
#include "generators/Shock/shock_chart.h"
#include "generators/common/control/generator.h"

namespace qelora::shock {

CShockEditor::CShockEditor(const shaker::SHAKERINFO& shaker, QWidget* parent)
    : ShockProfileEditor(shaker, parent), chart_(shaker::NewChart()), summary_(frame::Named(new QLabel, "summary")) {
  auto* shape = new QVBoxLayout;
  shape->addWidget(BuildShapeGroup());
  shape->addWidget(BuildDirectionGroup());
  auto* groups = new QHBoxLayout;
  groups->addLayout(shape);
  groups->addWidget(BuildPulseGroup(), 1);
  groups->addLayout(BuildSeriesGroups(), 1);
  auto* bottom = new QHBoxLayout;
  bottom->addWidget(summary_, 1);
  AddClosingButtons(*bottom);

  auto* layout = new QVBoxLayout(this);
  layout->addWidget(chart_, 1);
  layout->addLayout(groups);
  layout->addLayout(bottom);
  resize(980, 620);
}

void CShockEditor::Load(const SHOCKPROFILE& profile, const QString& unit) {
  working_ = profile;
  AssumeUnit(unit);
  ShowProfile();
  Apply();
}

void CShockEditor::ScaleAccelerations(double factor) {
  for (SHOCKPROFILE* profile : {&applied_, &working_}) {
    profile->amplitude = static_cast<float>(factor * profile->amplitude);
    profile->preliminary_amplitude = static_cast<float>(factor * profile->preliminary_amplitude);
    PreliminaryRange(*profile).Limit(profile->preliminary_amplitude);  // It depends on the unit.
  }
}

void CShockEditor::Revert() {
  working_ = applied_;
  ShowProfile();
}

void CShockEditor::ShowProfile() {
  LimitProfile(working_);
  type_->setCurrentIndex(static_cast<int>(working_.type));
  direction_->button(static_cast<int>(working_.direction))->setChecked(true);
  seismic_->setChecked(working_.seismic);
  compensation_->setChecked(working_.compensation);
  preliminary_->setChecked(working_.preliminary);
  autosave_->setChecked(working_.autosave);
  rise_->setEnabled(working_.HasRiseTime());
  fall_->setEnabled(working_.HasFallTime());
  pulse_->SetLabel(amplitude_, "Амплитуда удара, " + unit());
  preliminary_->SetLabel(preliminary_amplitude_, "Амплитуда предв. ударов, " + unit());
  ShowFields();
  ShowPreview();
}

template <typename Box>
Box* CShockEditor::Bind(Box* box, const QString& name, bool& flag) {
  box->setCheckable(true);
  connect(box, &Box::clicked, this, [this, &flag](bool is_checked) {
    flag = is_checked;
    ShowProfile();
  });
  return frame::Named(box, name);
}

QWidget* CShockEditor::BuildShapeGroup() {
  type_ = frame::Named(new QComboBox, "pulse_type");
  for (int type = 0; type <= static_cast<int>(PulseType::kTrapezoid); ++type) type_->addItem(TypeName(PulseType{type}));
  connect(type_, &QComboBox::activated, this, [this](int index) {
    working_.type = PulseType{index};
    ShowProfile();
  });
  seismic_ = Bind(new QCheckBox("Сейсмический удар"), "seismic", working_.seismic);
  compensation_ = Bind(new QCheckBox("Пред- пост-импульсы"), "compensation", working_.compensation);
  auto* group = new QGroupBox("Тип удара");
  auto* layout = new QVBoxLayout(group);
  for (QWidget* control : std::initializer_list<QWidget*>{type_, seismic_, compensation_}) layout->addWidget(control);
  return group;
}

QWidget* CShockEditor::BuildDirectionGroup() {
  auto* group = new QGroupBox("Направление удара");
  auto* layout = new QHBoxLayout(group);
  direction_ = new QButtonGroup(this);
  direction_->addButton(frame::Named(new QRadioButton("вверх"), "up"), static_cast<int>(Direction::kUp));
  direction_->addButton(frame::Named(new QRadioButton("вниз"), "down"), static_cast<int>(Direction::kDown));
  for (QAbstractButton* button : direction_->buttons()) layout->addWidget(button);
  connect(direction_, &QButtonGroup::idClicked, this, [this](int id) {
    working_.direction = Direction{id};
    ShowProfile();
  });
  return group;
}

QWidget* CShockEditor::BuildPulseGroup() {
  pulse_ = new shaker::IndicatorGroup("Параметры удара");
  AddField(*pulse_, "Длительность удара, мс", "duration", {4, 1}, working_.duration_ms, [] { return kDurationRange; });
  amplitude_ =
      AddField(*pulse_, {}, "amplitude", {6, 2}, working_.amplitude, [this] { return FieldRange(working_.amplitude); });
  AddField(*pulse_, "Частота ударов в минуту", "rate", {4, 1}, working_.shocks_per_minute,
           [this] { return RateRange(working_); });
  AddField(*pulse_, "Общее количество ударов", "count", {5, 0}, working_.shock_count, [] { return kCountRange; });
  rise_ = AddField(*pulse_, "Время нарастания, мс", "rise", {4, 2}, working_.rise_ms,
                   [this] { return RiseRange(working_); });
  fall_ =
      AddField(*pulse_, "Время спада, мс", "fall", {4, 2}, working_.fall_ms, [this] { return FallRange(working_); });
  return pulse_;
}

QLayout* CShockEditor::BuildSeriesGroups() {
  auto* response = new shaker::IndicatorGroup("Измерение АЧХ");
  AddField(*response, "Напряжение при измерении АЧХ, мВ", "noise_voltage", {5, 1}, working_.noise_mv,
           [] { return kNoiseVoltageRange; });
  AddField(*response, "Длительность измерения АЧХ, с", "noise_duration", {5, 2}, working_.noise_duration_s,
           [] { return kNoiseDurationRange; });
  preliminary_ = Bind(new shaker::IndicatorGroup("Предварительные удары"), "preliminary", working_.preliminary);
  preliminary_amplitude_ = AddField(*preliminary_, {}, "preliminary_amplitude", {5, 2}, working_.preliminary_amplitude,
                                    [this] { return PreliminaryRange(working_); });
  autosave_ = Bind(new shaker::IndicatorGroup("Автосохранение"), "autosave", working_.autosave);
  AddField(*autosave_, "Сохранять каждый i-й удар", "save_every", {5, 0}, working_.save_every_nth, [] {
    return shaker::ValueRange{0, shaker::kMostShocks};
  });
  auto* layout = new QVBoxLayout;
  for (QWidget* group : {response, preliminary_, autosave_}) layout->addWidget(group);
  return layout;
}

void CShockEditor::ShowPreview() {
  const RequiredShock required(working_, shaker::kInputRateHz);
  required.View(0.1).ApplyTo(*chart_, 1, unit());
  chart_->SetTypeLine(0);
  shaker::DrawCurve(*chart_, 0, {shaker::ReadOutFormat("Удар", "%.3f", unit()), 0x00C800}, required.pulse);
  const auto [velocity, displacement] = RequiredMotion(working_, unit());
  summary_->setText(
      QString::asprintf("Максимальные значения: скорость %.3f мм/с, перемещение %.3f мм, кол-во ударов в минуту %.1f",
                        velocity, displacement, RateRange(working_).max));
}

}  // namespace qelora::shock
