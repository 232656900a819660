#include "measurements/psucontrol/main_dialog.h"

#include <QGroupBox>
#include <QRadioButton>

#include "frame/controls.h"
#include "measurements/common/controls.h"
#include "measurements/common/device_controls.h"
#include "measurements/psucontrol/remote.h"

namespace qelora::psucontrol {
namespace {

constexpr int kDigits = 4;
constexpr int kVoltDecimals = 2;
constexpr int kAmpereDecimals = 3;
constexpr int kLabelWidth = 44;
constexpr char kSwitchOn[] = "Выходы вкл";
constexpr char kSwitchOff[] = "Выходы откл";

struct Choice {
  const char* name;
  const char* text;
  const char* hint;
};

/// A choice's place in the list is its number in the group.
QGroupBox* NewChoices(const QString& title, QButtonGroup& group, std::initializer_list<Choice> choices) {
  auto* box = new QGroupBox(title);
  auto* column = new QVBoxLayout(box);
  for (const Choice& choice : choices) {
    auto* button = frame::Named(new QRadioButton(choice.text), choice.name, choice.hint);
    group.addButton(button, static_cast<int>(group.buttons().size()));
    column->addWidget(button);
  }
  return box;
}

activex::CNumviewCtrl* NewLabel(const QString& name, const QString& text) {
  activex::CNumviewCtrl* label = measurements::NewReadout(name, {}, text);
  label->setFixedWidth(kLabelWidth);
  return label;
}

}  // namespace

MainDialog::MainDialog() : Instrument(kProgram) {
  auto* switches = new QHBoxLayout;
  switches->addWidget(NewChoices("Работа выходов", tracking_,
                                 {{"independent", "независимая", "Независимая работа выходов"},
                                  {"tracking", "режим слежения", "Режим слежения за каналом 1"}}));
  switches->addWidget(NewChoices("Цифровое питание", digital_supply_,
                                 {{"digital_off", "отключено", "Отключить напряжение цифрового питания"},
                                  {"digital_3v3", "3.3 В", "Установить напряжение цифрового питания 3.3 В"},
                                  {"digital_5v", "5 В", "Установить напряжение цифрового питания 5 В"}}));
  switches->addLayout(NewButtons());

  auto* face = new QVBoxLayout(this);
  face->addLayout(NewIndicators());
  face->addLayout(switches);
  ConnectControls();
  SetMode(Mode::kSearching);
}

QLayout* MainDialog::NewIndicators() {
  auto* grid = new QGridLayout;
  for (int output = 0; output < std::ssize(regulation_); ++output) {
    const QString number = QString::number(output + 1);
    const auto new_indicator = [&](const QString& name, int quantity, int decimals) {
      const auto [lowest, highest] = kRanges[quantity];
      return indicators_[quantity] = measurements::NewIndicator(name + number, kDigits, decimals, lowest, highest);
    };
    regulation_[output] = NewLabel("regulation" + number, {});
    const std::initializer_list<QWidget*> row{NewLabel("output" + number, output == 0 ? "K1" : "K2"),
                                              new_indicator("voltage", kVoltage1 + output, kVoltDecimals),
                                              NewLabel("volts" + number, "В"),
                                              new_indicator("current", kCurrent1 + output, kAmpereDecimals),
                                              NewLabel("amperes" + number, "A"),
                                              regulation_[output]};
    for (int column = 0; QWidget * cell : row) grid->addWidget(cell, output, column++);
  }
  return grid;
}

QLayout* MainDialog::NewButtons() {
  frame::Named(outputs_, "outputs", "Включение/отключение выходов");
  beep_ = frame::Named(new QPushButton, "beep", "Включение/отключение звука");
  limits_ = frame::Named(new QPushButton, "limits", "Режим установки максимальных значений");
  auto* column = new QVBoxLayout;
  for (QPushButton* button : {outputs_, beep_, limits_, measurements::NewExitButton(this)}) column->addWidget(button);
  return column;
}

void MainDialog::ConnectControls() {
  connect(&tracking_, &QButtonGroup::idClicked, this, [this](int mode) { Want(Setting::kTracking, mode); });
  connect(&digital_supply_, &QButtonGroup::idClicked, this, [this](int kind) { Want(Setting::kDigitalSupply, kind); });
  // A button does what its caption says, whatever has happened to the supply since.
  connect(outputs_, &QPushButton::clicked, this, &MainDialog::SwitchOutputs);
  connect(beep_, &QPushButton::clicked, this, [this] { Want(Setting::kBeep, !known_.state.beep); });
  connect(limits_, &QPushButton::clicked, this, &MainDialog::ToggleLimitMode);
}

void MainDialog::Want(Setting setting, int value) {
  worker_->Want({setting, static_cast<float>(value)});
}

void MainDialog::SwitchOutputs() {
  const bool on = outputs_->text() == kSwitchOn;
  if (!outputs_clicks_.Counts(on)) return;
  Want(Setting::kOutputs, on);
  ShowState();
}

void MainDialog::OnApplyParameters(const Settings&, frame::SettingsSource) {
  if (worker_) return;
  worker_.emplace(Worker::Handlers{
      .on_found = [this](const auto& model) { found_.Post(model); },
      .on_update = [this](const Snapshot& snapshot) { updates_.Post(snapshot); },
      .on_save_failed = [this] { QMetaObject::invokeMethod(this, [this] { ShowSaveError(StateFilePath()); }); }});
}

void MainDialog::OnUnitEvent(const unit::UnitCommand& command) {
  if (const std::optional<Wish> wish = WishOf(command)) worker_->Want(*wish);
}

void MainDialog::OnClosing() {
  // A silent supply may keep the last commands waiting for some seconds.
  hide();
  const std::optional<PsuState> last = worker_->Finish();
  if (worker_->MayBeOn()) ShowError("Прибор не отвечает, и его выходы могли остаться включёнными");
  if (!IsHosted() && last && !SaveStateFile(*last)) ShowSaveError(StateFilePath());
}

void MainDialog::OnFound(const std::optional<QString>& model) {
  if (!model) {
    ShowError("Источник питания не найден или не отвечает");
    return CloseForUser();
  }
  setWindowTitle(QString(kProgram.title) + ' ' + *model);
  SetMode(Mode::kReadings);
}

void MainDialog::OnMeterUpdate(const Snapshot& snapshot) {
  known_ = snapshot;
  ShowState();
  if (mode_ == Mode::kLimits) return ShowLimits();
  ShowValues(known_.readings);
  unit().SendResults(ReportOf(known_));
}

void MainDialog::ToggleLimitMode() {
  if (mode_ != Mode::kLimits) {
    for (const Quantity quantity : kQuantities) offered_limits_[quantity] = indicators_[quantity]->Value();
    ShowLimits();
    return SetMode(Mode::kLimits);
  }
  known_.state.limits = worker_->Limits();  // The host may have changed them since the last poll.
  for (const Quantity quantity : kQuantities) {
    float& limit = known_.state.limits[quantity];
    if (IsEdited(quantity)) limit = WithinRange(quantity, indicators_[quantity]->Value());
    worker_->Want({Setting{quantity}, limit});
  }
  SetMode(Mode::kReadings);
  // Else the limits would pass for readings until the supply answers.
  ShowValues(known_.readings);
}

bool MainDialog::IsEdited(Quantity limit) const {
  return indicators_[limit]->Value() != offered_limits_[limit];
}

void MainDialog::ShowLimits() {
  for (const Quantity quantity : kQuantities) {
    if (IsEdited(quantity)) continue;
    indicators_[quantity]->SetValue(known_.state.limits[quantity]);
    offered_limits_[quantity] = indicators_[quantity]->Value();
  }
}

void MainDialog::SetMode(Mode mode) {
  mode_ = mode;
  for (QWidget* indicator : indicators_) indicator->setEnabled(mode == Mode::kLimits);
  const auto switches = tracking_.buttons() + digital_supply_.buttons() + QList<QAbstractButton*>{beep_};
  for (QWidget* button : switches) button->setEnabled(mode == Mode::kReadings);
  limits_->setEnabled(mode != Mode::kSearching);
  limits_->setText(mode == Mode::kLimits ? "Установить" : "Ограничения");
  ShowState();
}

void MainDialog::ShowValues(const Values& values) {
  for (const Quantity quantity : kQuantities) indicators_[quantity]->SetValue(values[quantity]);
}

void MainDialog::ShowState() {
  const PsuState& state = known_.state;
  tracking_.button(state.tracking != 0)->setChecked(true);
  digital_supply_.button(static_cast<int>(state.digital_supply))->setChecked(true);
  for (std::size_t output = 0; output < regulation_.size(); ++output) {
    regulation_[output]->SetText(state.limits_current[output] ? "cc" : "cv");
  }
  const bool may_be_on = state.outputs || (worker_ && worker_->IsSwitchingOn());
  outputs_->setText(may_be_on ? kSwitchOff : kSwitchOn);
  // Off is one click away also while the limits are edited.
  const bool is_enabled = may_be_on || mode_ == Mode::kReadings;
  if (!is_enabled) outputs_->clearFocus();  // Else "Установить" gets it, and with it a second press of the space bar.
  outputs_->setEnabled(is_enabled);
  beep_->setText(state.beep ? "Звук откл" : "Звук вкл");
}

}  // namespace qelora::psucontrol
