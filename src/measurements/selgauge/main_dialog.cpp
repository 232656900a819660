#include "measurements/selgauge/main_dialog.h"

#include <QFormLayout>
#include <cmath>
#include <limits>

#include "frame/value_format.h"
#include "measurements/common/rounding.h"

namespace qelora::selgauge {
namespace {

using activex::CEntryboxCtrl;
using measurements::ChannelBox;
using measurements::NewReadout;
using measurements::ShowNumber;

const frame::RemoteFields<Settings> kRemoteFields{
    {0, &Settings::channel, &Settings::channel_id},
    {1, &Settings::averaging},
    {2, [](const unit::UnitCommand& command, Settings& s) { s.automatic = command.value != 0; }},
    {3, &Settings::centre_hz},
    {4, &Settings::band_hz},
};

constexpr int kSpareDecimals = 2;

}  // namespace

MainDialog::MainDialog()
    : Meter(kProgram),
      rms_(NewReadout("rms", "Среднеквадратичное значение")),
      peak_(NewReadout("peak", "Пиковое значение")),
      unit_text_(NewReadout("unit", measurements::kUnitHint)),
      channel_(new ChannelBox(port(), "channel", "Выберите канал для измерения", measurements::kLevelHint)) {
  LayOut();
  ConnectChannelBox(channel_, &Settings::channel, &Settings::channel_id);
  ConnectField(averaging_, &QComboBox::activated, &Settings::averaging);
  ConnectField(automatic_, &QCheckBox::clicked, &Settings::automatic);
  ConnectField(centre_, &CEntryboxCtrl::ValueChanged, &Settings::centre_hz);
  ConnectField(band_, &CEntryboxCtrl::ValueChanged, &Settings::band_hz);
}

void MainDialog::LayOut() {
  averaging_->setObjectName("averaging");
  averaging_->addItems({"Быстрое", "Медленное", "Сверхмедленное"});
  automatic_->setObjectName("automatic");
  centre_->setObjectName("centre");
  centre_->SetCaption("Центральная частота фильтра, Гц");
  band_->setObjectName("band");
  band_->SetCaption("Полоса фильтра, Гц");

  QGridLayout* face =
      measurements::LayOutMeter(this, {{rms_, unit_text_}, {peak_}}, {channel_, averaging_, automatic_});
  auto* tuning = new QFormLayout;
  face->addLayout(tuning, 1, 0, 1, 2);
  tuning->addRow("Частота", centre_);
  tuning->addRow("Полоса", band_);
}

void MainDialog::OnApplyParameters(const Settings& previous, frame::SettingsSource source) {
  if (settings().automatic && !previous.automatic) found_.reset();
  const frame::ChannelInfo& channel = channels()[settings().channel];
  setWindowTitle("Селективный вольтметр - " + channel.Title());
  unit_text_->SetText(channel.unit);
  channel_->SetChannel(settings().channel);
  averaging_->setCurrentIndex(static_cast<int>(settings().averaging));
  automatic_->setChecked(settings().automatic);
  centre_->setEnabled(!settings().automatic);
  band_->setEnabled(!settings().automatic);
  ShowTuning({settings().centre_hz, settings().band_hz});
  if (!IsInitialised()) ClearReading();

  MeasureBy(PlanFor(settings(), channel.rate_hz), source);
}

void MainDialog::CollectSettings(Settings& settings) {
  // Thus manual tuning begins where the automatic one stood.
  if (!settings.automatic || !found_) return;
  settings.centre_hz = found_->centre_hz;
  settings.band_hz = found_->band_hz;
}

void MainDialog::OnUnitEvent(const unit::UnitCommand& command) {
  Obey(kRemoteFields, command);
}

Reading MainDialog::Measure(frame::Block& block) {
  const std::span<const float> samples = block.samples[0];
  if (!block.continues) last_ = {.rms = std::numeric_limits<double>::quiet_NaN()};
  last_ = settings().automatic
              ? engine_.MeasureFundamental(samples, block.shape.rate_hz, last_)
              : engine_.MeasureAt({settings().centre_hz, settings().band_hz}, samples, block.shape.rate_hz);
  return last_;
}

void MainDialog::ShowReading(const Reading& reading) {
  unit().SendResult(reading.rms);
  if (std::isnan(reading.rms)) return ClearReading();
  ShowValues(reading);
  if (!settings().automatic) return;
  found_ = reading.tuning;
  ShowTuning(reading.tuning);
}

void MainDialog::ShowTuning(const Tuning& tuning) {
  const auto shown = [&](double hz) { return settings().automatic ? measurements::RoundToThreeDigits(hz) : hz; };
  ShowNumber(*centre_, shown(tuning.centre_hz));
  ShowNumber(*band_, shown(tuning.band_hz));
}

void MainDialog::ClearReading() {
  rms_->SetText(QString("скз ") + measurements::kNoValueText);
  peak_->SetText(QString("пик ") + measurements::kNoValueText);
}

void MainDialog::ShowValues(const Reading& reading) {
  const frame::ChannelInfo& channel = channels()[settings().channel];
  const frame::Digits digits =
      frame::DigitsFor(channel.max_level, channel.min_level, frame::kMeterDigits, kSpareDecimals);
  rms_->SetText("скз " + digits.Format(reading.rms));
  peak_->SetText("пик " + digits.Format(reading.peak));
}

}  // namespace qelora::selgauge
