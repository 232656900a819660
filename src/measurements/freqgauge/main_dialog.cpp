#include "measurements/freqgauge/main_dialog.h"

#include <cmath>

namespace qelora::freqgauge {
namespace {

using measurements::AveragingButtons;
using measurements::ChannelBox;
using measurements::NewReadout;

constexpr int kSetAveraging = 1;

const frame::RemoteFields<Settings> kRemoteFields{
    {0, &Settings::channel, &Settings::channel_id},
    {kSetAveraging, &Settings::averaging},
};

constexpr char kHertz[] = "Гц";
constexpr int kMostDigits = 9;
constexpr int kSpareDecimals = 2;
constexpr std::chrono::milliseconds kSettlingTime{100};

}  // namespace

MainDialog::MainDialog()
    : Meter(kProgram),
      frequency_(NewReadout("frequency", "Значение частоты")),
      period_(NewReadout("period", "Длительность периода")),
      channel_(new ChannelBox(port(), "channel", "Выберите канал для измерения", measurements::kLevelHint)),
      averaging_(new AveragingButtons(Averaging::kVerySlow)) {
  measurements::LayOutMeter(this,
                            {{frequency_, NewReadout("frequency_unit", measurements::kUnitHint, kHertz)},
                             {period_, NewReadout("period_unit", {}, " мс ")}},
                            {channel_, averaging_});
  ConnectChannelBox(channel_, &Settings::channel, &Settings::channel_id);
  ConnectField(averaging_, &AveragingButtons::AveragingPicked, &Settings::averaging);

  settling_.setSingleShot(true);
  settling_.callOnTimeout(this, &MainDialog::Reconfigure);
}

void MainDialog::OnApplyParameters(const Settings&, frame::SettingsSource source) {
  if (!channels().HasForeign()) return CloseWithoutChannels();
  const frame::ChannelInfo& channel = channels()[settings().channel];
  setWindowTitle(QString(kProgram.title) + " - " + channel.Title());
  channel_->SetChannel(settings().channel);
  averaging_->SetAveraging(settings().averaging);

  published_.DescribeAsResultOf(
      channel, {.title = "Частота", .unit = kHertz, .max_level = channel.rate_hz / 2, .min_level = 0.001f});
  const frame::BlockShape shape = MeasureBy(PlanFor(settings(), channel.rate_hz), source);
  digits_ = frame::DigitsFor(shape.rate_hz, shape.rate_hz / shape.length, kMostDigits, kSpareDecimals);
  if (!IsInitialised()) ClearReading();
}

void MainDialog::OnUnitEvent(const unit::UnitCommand& command) {
  const Averaging averaging{command.Integer()};
  if (command.code == kSetAveraging && (averaging < Averaging::kFast || averaging > Averaging::kVerySlow)) return;
  Obey(kRemoteFields, command);
}

void MainDialog::OnServerModify(int reason) {
  if (reason != server::kListRebuilt) return Meter::OnServerModify(reason);
  settling_.start(kSettlingTime);
}

Reading MainDialog::Measure(frame::Block& block) {
  const frame::ChannelLevels levels = block.levels[0];
  if (!block.continues) last_ = kUnknown;
  last_ = MeasureFrequency(block.samples[0], block.shape.rate_hz, levels.max, levels.min, last_);
  published_.PutConstant(block, last_.frequency_hz);
  return last_;
}

void MainDialog::ShowReading(const Reading& reading) {
  unit().SendResult(reading.frequency_hz);
  if (std::isnan(reading.frequency_hz)) return ClearReading();
  ShowValues(reading);
}

void MainDialog::ClearReading() {
  frequency_->SetText(QString("чст ") + measurements::kNoValueText);
  period_->SetText(QString("п ") + measurements::kNoValueText);
}

void MainDialog::ShowValues(const Reading& reading) {
  // The more digits a frequency has before the point, the more its period needs after it.
  const frame::Digits period_digits{.integer = digits_.decimals, .decimals = digits_.integer};
  frequency_->SetText("чст " + digits_.Format(reading.frequency_hz));
  period_->SetText("п " + period_digits.Format(reading.period_ms));
}

}  // namespace qelora::freqgauge
