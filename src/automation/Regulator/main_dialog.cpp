#include "automation/Regulator/main_dialog.h"

#include <cmath>

#include "automation/Regulator/parameters_dialog.h"
#include "frame/controls.h"
#include "frame/entry_guard.h"
#include "frame/remote_fields.h"
#include "frame/value_format.h"
#include "measurements/common/controls.h"
#include "platform/text.h"
#include "server/pathctl/suite_files.h"

namespace qelora::regulator {
namespace {

using frame::Named;
using frame::SettingsSource;

enum RemoteCode { kSetInput = 0, kSetOutput = 1, kSwitchOff = 127, kSwitchOn = 255 };

auto Real(PackedDouble Settings::*field) {
  return [field](const unit::UnitCommand& command, Settings& settings) { settings.*field = command.value; };
}

const frame::RemoteFields<Settings> kRemoteFields{
    {kSetInput, &Settings::input_channel, &Settings::input_channel_id},
    {kSetOutput, &Settings::output_channel},
    {2, &Settings::output_digital},
    {3, &Settings::invert},
    {4, &Settings::pid_mode},
    {5, &Settings::use_p},
    {6, &Settings::use_i},
    {7, &Settings::use_d},
    {8, Real(&Settings::kp)},
    {9, Real(&Settings::ki)},
    {10, Real(&Settings::kd)},
    {11, Real(&Settings::tk)},
    {12, &Settings::amplitude_modulation},
    {13, &Settings::pwm},
    {14, &Settings::three_phase_pwm},
    {15, Real(&Settings::history_length_s)},
    {16, &Settings::hold_level},
    {17, Real(&Settings::set_value)},
    {18, Real(&Settings::pwm_frequency)},
    {19, Real(&Settings::out_max)},
    {20, Real(&Settings::out_min)},
    {21, Real(&Settings::tolerance)},
    {22, Real(&Settings::duty_max)},
    {23, Real(&Settings::duty_min)},
    {24, &Settings::profile_name},
};

QString FormatValue(double value) {
  return frame::FormatByMagnitude(value, {.top = 1000, .fewest = 0, .most = 7});
}

}  // namespace

MainDialog::MainDialog()
    : Instrument(kProgram),
      measured_(measurements::NewReadout("measured", "Значение по заданному каналу")),
      unit_(measurements::NewReadout("unit", measurements::kUnitHint)),
      regulate_(Named(new QPushButton, "regulate")),
      lamp_(Named(new QLabel, "lamp", "Состояние цифрового канала - включен/выключен")),
      set_value_(Named(new QLineEdit, "set_value", "Заданный уровень")),
      set_unit_(new QLabel),
      expand_(Named(new QToolButton, "expand")),
      chart_(Named(new HistoryChart, "chart", "Графики заданного и реального профиля")) {
  LayOut();
  regulate_->setCheckable(true);
  frame::EntryGuard::Hold(*regulate_);
  ShowRegulation(false);
  ShowLamp(false);
  ShowChart(false);
  connect(regulate_, &QPushButton::clicked, this, [this](bool is_on) {
    regulate_clicks_.Counts(is_on) ? SwitchRegulation(is_on) : regulate_->setChecked(false);
  });
  connect(expand_, &QToolButton::clicked, this, [this] {
    ShowChart(chart_->isHidden());
    panel().NotifyPanelWindow(this, frame::WindowState::kResized);
  });
  measurements::OnNumberTyped(set_value_, [this](std::optional<double> typed) {
    Edit([&](Settings& s) { s.set_value = typed.value_or(s.set_value); });
  });
  AddReader(worker_);
}

void MainDialog::LayOut() {
  constexpr int kLampSize = 20;
  auto* parameters = Named(new QPushButton("Параметры"), "parameters", "Открыть окно настройки параметров регулятора");
  connect(parameters, &QPushButton::clicked, this, &MainDialog::OpenParameters);
  lamp_->setFixedSize(kLampSize, kLampSize);

  const auto pair = [](QWidget* wide, QWidget* narrow) {
    auto* both = new QWidget;
    auto* row = new QHBoxLayout(both);
    row->setContentsMargins({});
    row->addWidget(wide, 1);
    row->addWidget(narrow);
    return both;
  };
  QGridLayout* face = measurements::LayOutMeter(
      this, {{measured_, unit_}}, {pair(regulate_, lamp_), pair(set_value_, set_unit_), pair(parameters, expand_)});
  face->addWidget(chart_, 1, 0, 1, 2);
  face->setRowStretch(1, 1);
}

void MainDialog::TakeChannels(Settings& settings) {
  const auto& [index, id] = std::tie(settings.input_channel, settings.input_channel_id);
  // The loop must not close over whatever now stands at a record's place.
  awaited_.Take(id == index ? -1 : index, id);
}

void MainDialog::FollowInput() {
  const frame::ChannelInfo& listed = channels()[settings().input_channel];
  awaited_.Follow(settings().input_channel, settings().input_channel_id, channels());
  if (listed.id == settings().input_channel_id) {
    input_ = listed;
  } else {
    const auto& [id, number, newest] = awaited_.live();
    if (input_.Ref() != awaited_.live()) input_ = live_input_;
    if (input_.Ref() != awaited_.live()) input_ = {.id = id, .number = number, .newest = newest};
    input_.is_away = true;
  }
  if (!input_.from_record) live_input_ = input_;
}

std::optional<QByteArray> MainDialog::LoadParameters() {
  const std::vector<frame::StoredChannel> stored = frame::LoadChannels(SettingsPath());
  if (!stored.empty()) dac_ = stored.front();
  return Instrument::LoadParameters();
}

bool MainDialog::SaveParameters() {
  const bool has_block = Instrument::SaveParameters();
  return frame::SaveChannels(SettingsPath(), {&dac_, 1}) && has_block;
}

void MainDialog::FollowOutput() {
  if (settings().output_digital) {
    dac_ = {};
    return;
  }
  const auto id_of = [this](int number) {
    int id = 0;
    port().IdChanDac(number, &id);
    return id;
  };
  const int chosen = settings().output_channel;
  const int present = id_of(chosen);
  if (dac_.index != chosen || dac_.id == 0) dac_ = {chosen, present};
  if (present == dac_.id) return;
  const int count = port().MaxQuanChanDac();
  int own = 0;
  while (own < count && id_of(own) != dac_.id) ++own;
  if (own >= count && present == 0) return;  // It is away, and has kept its number.
  dac_.index = own;
  EditWithoutApply([=](Settings& s) { s.output_channel = own; });
}

void MainDialog::OnApplyParameters(const Settings& previous, SettingsSource source) {
  const bool was_played = input_.from_record;
  FollowInput();
  const bool is_users_choice = source != SettingsSource::kServer && channels().IsRecord();
  const bool has_record_ended = was_played && !input_.from_record && !is_users_choice;
  if (has_record_ended && regulate_->isChecked()) OnCutoff(Cutoff::kRecordEnded);
  const bool is_whole_block = source != SettingsSource::kProgram && source != SettingsSource::kServer;
  if (source != SettingsSource::kServer) {
    const QString profile = pathctl::ConfigPath(platform::ReadField(settings().profile_name));
    worker_.SetProfile(Profile(formats::ReadNumberPairs(profile)));
  }
  ConnectOutput(!IsInitialised() || settings().output_kind() != previous.output_kind() ||
                settings().output_channel != previous.output_channel);
  if (is_whole_block) worker_.Restart();
  if (settings().input_channel_id != previous.input_channel_id) {
    steps_.Clear();
    chart_->Clear();
  }

  setWindowTitle(QString(kProgram.title) + " - " + input_.Title());
  unit_->SetText(input_.unit);
  set_unit_->setText(input_.unit);
  set_value_->setEnabled(settings().hold_level);
  if (settings().hold_level) ShowSetValue(settings().set_value);
  chart_->SetLength(settings().history_length_s);
}

void MainDialog::ConnectOutput(bool tell) {
  FollowOutput();
  if (worker_.Configure(settings(), input_.Ref(), channels())) return;
  if (tell || regulate_->isChecked()) {
    const int output = settings().output_channel;
    const bool is_busy = !settings().output_digital && port().IsFreeChanDac(output) > 0;
    ShowErrorLater(
        (is_busy ? QString("Генератор %1 занят другой программой.").arg(output + 1) : "Выбранный выход недоступен.") +
        " Регулирование выключено");
  }
  SwitchRegulation(false);
}

void MainDialog::SwitchRegulation(bool is_on) {
  const frame::ReaderSet::Hold hold = HoldReaders();
  ShowRegulation(is_on);
  worker_.SwitchRegulation(is_on);
  if (is_on) ConnectOutput(true);  // One that was busy may be free by now.
}

void MainDialog::OnCutoff(const Cutoff& reason) {
  const auto describe = [&] {
    switch (reason) {
      case Cutoff::kNoMeasurement:
        return "Более 5 с не было измерений.";
      case Cutoff::kNoOutput:
        return "Более 5 с не было выхода ЦАП.";
      case Cutoff::kNewScale:
        return "Изменилась единица измерения или чувствительность входного канала.";
      case Cutoff::kNewModule:
        return "Выход теперь у другого модуля.";
      case Cutoff::kNewSignals:
        return "Открыта или закрыта запись, а входной канал - результат другой программы.";
      case Cutoff::kRecordEnded:
        return "Закрыта запись, из которой был выбран входной канал.";
      case Cutoff::kProfileEnded:
        return "Профиль закончился или пуст.";
    }
    return "";
  };
  SwitchRegulation(false);
  const QString text = describe() + QString(" Регулирование выключено");
  if (!IsHosted()) ReportMessage(text);  // A box does not tell when that was.
  ShowErrorLater(text);
}

void MainDialog::OnUnitEvent(const unit::UnitCommand& command) {
  if (command.code == kSwitchOn || command.code == kSwitchOff) return SwitchRegulation(command.code == kSwitchOn);
  Settings wanted = settings();
  if (kRemoteFields.Write(command, wanted)) RequestApply(wanted);
  if (command.code == kSetInput || command.code == kSetOutput) worker_.Restart();
}

void MainDialog::OnServerModify(int reason) {
  Reconfigure();
  if (reason == dataport::ModifyReason::kRebuiltBySeek) worker_.Restart();
}

void MainDialog::ReconfigureAndRestart() {
  Reconfigure();
  worker_.Restart();
}

void MainDialog::OpenParameters() {
  ParametersDialog dialog(settings(), awaited_, port(), this);
  connect(dialog.profile(), &ProfileEditor::SaveFailed, this, &MainDialog::ShowSaveError);
  if (dialog.exec() != QDialog::Accepted) return;
  SwitchRegulation(false);
  awaited_ = dialog.input();
  RequestApply(dialog.settings());
}

void MainDialog::ShowRegulation(bool is_on) {
  regulate_->setChecked(is_on);
  regulate_->setText(is_on ? "Выключить" : "Включить");
  regulate_->setToolTip(is_on ? "Выключить регулирование" : "Включить регулирование");
}

void MainDialog::ShowChart(bool shown) {
  chart_->setVisible(shown);
  expand_->setArrowType(shown ? Qt::UpArrow : Qt::DownArrow);
  expand_->setToolTip(shown ? "Скрыть заданный и реальный профили" : "Показать заданный и реальный профили");
}

void MainDialog::ShowLamp(bool is_lit) {
  const QString look = QString("QLabel { border: 1px solid #606060; border-radius: 10px; background: %1 }")
                           .arg(is_lit ? "#30d030" : "#b8bcb8");
  if (lamp_->styleSheet() != look) lamp_->setStyleSheet(look);
}

void MainDialog::ShowSetValue(double value) {
  measurements::ShowUnlessTyping(*set_value_, FormatValue(value).trimmed());
}

void MainDialog::ShowStep(const StepResult& step) {
  measured_->SetText(std::isfinite(step.measured) ? FormatValue(step.measured) : "No Data");
  ShowLamp(step.drive && step.drive->lamp);
  if (!settings().hold_level) ShowSetValue(step.set_value);
  chart_->Append(step);
  unit().SendResult(static_cast<float>(step.measured));
}

}  // namespace qelora::regulator
