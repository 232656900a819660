#include "measurements/straingauge/main_dialog.h"

#include <QPushButton>
#include <cmath>

#include "activex/common/number_entry.h"
#include "frame/controls.h"
#include "frame/entry_guard.h"
#include "frame/value_format.h"
#include "measurements/common/signal.h"
#include "measurements/straingauge/parameters_dialog.h"
#include "measurements/straingauge/program.h"
#include "platform/numbers.h"
#include "platform/text.h"

namespace qelora::straingauge {
namespace {

using frame::Named;
using frame::SettingsSource;
using measurements::ChannelBox;
using measurements::NewReadout;

enum RemoteCode { kSetUseTable = 2, kSetCalibrationFile = 6, kReset = 14 };

const frame::RemoteFields<Settings> kRemoteFields{
    {0, &Settings::measured, &Settings::measured_id},
    {1, &Settings::reference, &Settings::reference_id},
    {kSetUseTable, &Settings::use_table},
    {3, &Settings::sensor_kind},
    {4, &Settings::sensitivity_mv_per_v},
    {5, &Settings::range},
    {kSetCalibrationFile, &Settings::calibration_file},
    {7, &Settings::unit},
    {8, &Settings::relative},
    {9, &Settings::alternating_current},
    {10, &Settings::invert},
    {12, &Settings::reset_target},
    {13, &Settings::smoothing_ms},
};

constexpr frame::DecimalLadder kTargetDecimals{.top = 100, .fewest = 0, .most = 4};
constexpr float kLeastShareOfFullScale = 1e-5f;

}  // namespace

MainDialog::MainDialog()
    : Meter(kProgram),
      value_(NewReadout("value", "Значение")),
      unit_text_(NewReadout("unit", measurements::kUnitHint)),
      measured_(new ChannelBox(port(), "measured", "Выберите измерительный канал")),
      reference_(new ChannelBox(port(), "reference", "Выберите опорный канал")),
      reset_target_(Named(new QLineEdit, "reset_target", "Значение для установки")) {
  LayOut();
  ConnectChannelBox(measured_, &Settings::measured, &Settings::measured_id);
  ConnectChannelBox(reference_, &Settings::reference, &Settings::reference_id);
  activex::ExpectEntry(reset_target_);
  connect(reset_target_, &QLineEdit::editingFinished, this, [this] { RequestApply(CollectedSettings()); });
}

void MainDialog::LayOut() {
  auto* parameters = Named(new QPushButton("Параметры"), "parameters", "Настройка параметров");
  auto* reset = Named(new QPushButton("Сброс в"), "reset",
                      "При нажатии на кнопку тензодатчик устанавливается в заданное значение");
  connect(parameters, &QPushButton::clicked, this, &MainDialog::OpenParameters);
  connect(reset, &QPushButton::clicked, this, &MainDialog::Reset);
  frame::EntryGuard::Hold(*reset);

  auto* reset_row = new QWidget;
  auto* row = new QHBoxLayout(reset_row);
  row->setContentsMargins({});
  row->addWidget(reset);
  row->addWidget(reset_target_);
  measurements::LayOutMeter(this, {{value_, unit_text_}}, {measured_, reference_, parameters, reset_row});
}

void MainDialog::CollectSettings(Settings& settings) {
  // Only what was typed: the box shows fewer digits than the target has.
  if (!reset_target_->isModified()) return;
  settings.reset_target = frame::TypedNumber(*reset_target_).value_or(settings.reset_target);
}

void MainDialog::OnApplyParameters(const Settings&, SettingsSource source) {
  measured_->SetChannel(settings().measured);
  reference_->SetChannel(settings().reference);
  reference_->setEnabled(settings().relative);
  if (source != SettingsSource::kServer) {
    reset_target_->setText(frame::FormatByMagnitude(settings().reset_target, kTargetDecimals).trimmed());
  }
  ShowValue();

  bridge_.Configure(settings());
  if (std::exchange(reload_table_, false) || source == SettingsSource::kPanel) {
    const QString path = CalibrationPath(platform::ReadField(settings().calibration_file));
    bridge_.SetTable(CalibrationTable(ReadCalibrationFile(path)));
  }
  const frame::ChannelInfo& channel = channels()[settings().measured];
  const float full_scale = bridge_.FullScale(channel.max_level);
  published_.DescribeAsResultOf(channel, {.title = "Тенз.",
                                          .unit = platform::ReadField(settings().unit),
                                          .max_level = full_scale,
                                          .min_level = full_scale * kLeastShareOfFullScale});
  const frame::ReadPlan plan = PlanFor(settings(), channel.rate_hz);
  if (!GoesOn(plan, source)) bridge_.SmoothAnew();
  block_length_ = MeasureBy(plan, source).length;
}

void MainDialog::OnUnitEvent(const unit::UnitCommand& command) {
  if (command.code == kReset) return Reset();
  reload_table_ = command.code == kSetUseTable || command.code == kSetCalibrationFile;
  Obey(kRemoteFields, command);
}

void MainDialog::OpenParameters() {
  Param dialog(settings(), shown_value_, this);
  connect(dialog.calibration(), &CalibrationEditor::CalibratingToggled, this, &MainDialog::SetCalibrating);
  connect(dialog.calibration(), &CalibrationEditor::SaveFailed, this, &MainDialog::ShowSaveError);
  if (dialog.exec() == Accepted) {
    reload_table_ = true;
    Edit([&](Settings& s) { dialog.StoreIn(s); });
  }
  SetCalibrating(false);
}

double MainDialog::Measure(frame::Block& block) {
  // The channel may have got another sensitivity in the gap.
  if (!block.continues) bridge_.SmoothAnew();
  const auto take = settings().alternating_current ? measurements::SignalIn : measurements::ConstantIn;
  const measurements::Signal excitation = take(block, static_cast<int>(block.samples.size()) - 1);
  published_.PutRamps(block, bridge_.Measure(block.samples.front(), excitation.samples, excitation.noise));
  reader().SetBlockSize(block_length_ + static_cast<int>(bridge_.Carry()));
  return bridge_.Smoothed();
}

void MainDialog::ShowReading(const double& value) {
  shown_value_ = value;
  ShowValue();
  unit().SendResult(value);
}

void MainDialog::ClearReading() {
  shown_value_ = NAN;
  ShowValue();
}

void MainDialog::Reset() {
  const frame::CCustomQelThread::Hold hold(reader());
  bridge_.ResetTo(CollectedSettings().reset_target);
}

void MainDialog::SetCalibrating(bool calibrating) {
  const frame::CCustomQelThread::Hold hold(reader());
  bridge_.SetCalibrating(calibrating);
  ShowValue();
}

void MainDialog::ShowValue() {
  const bool calibrating = bridge_.IsCalibrating();
  value_->SetText(std::isnan(shown_value_) ? measurements::kNoValueText
                                           : platform::FormatNumber(calibrating ? u"%6.7f" : u"%6.5f", shown_value_));
  unit_text_->SetText(calibrating ? QString() : platform::ReadField(settings().unit));
}

}  // namespace qelora::straingauge
