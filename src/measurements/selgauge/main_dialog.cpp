#include "measurements/selgauge/main_dialog.h"

#include <QFormLayout>

#include "frame/value_format.h"
#include "measurements/common/rounding.h"

namespace qelora::selgauge {
namespace {

using activex::CEntryboxCtrl;
using measurements::ChannelBox;
using measurements::NewReadout;
using measurements::ShowNumber;

enum RemoteCode { kSetChannel = 0, kSetAveraging = 1, kSetAutomatic = 2, kSetCentre = 3, kSetBand = 4 };

constexpr measurements::ChannelField<Settings> kChannel{&Settings::channel, &Settings::channel_id};
constexpr int kSpareDecimals = 2;

}  // namespace

MainDialog::MainDialog()
    : Meter(kProgram),
      rms_(NewReadout("rms", "Среднеквадратичное значение")),
      peak_(NewReadout("peak", "Пиковое значение")),
      unit_text_(NewReadout("unit", "Единица измерения")),
      channel_(new ChannelBox(port(), "channel", "Выберите канал для измерения", "Интегральный уровень сигнала")) {
  LayOut();
  ConnectChannelBox(channel_, kChannel);
  connect(averaging_, &QComboBox::activated, this, &MainDialog::ChooseAveraging);
  connect(automatic_, &QCheckBox::clicked, this, &MainDialog::ChooseAutomatic);
  connect(centre_, &CEntryboxCtrl::ValueChanged, this, &MainDialog::ChooseCentre);
  connect(band_, &CEntryboxCtrl::ValueChanged, this, &MainDialog::ChooseBand);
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

void MainDialog::OnApplyParameters(const Settings&, frame::SettingsSource source) {
  const frame::ChannelInfo& channel = channels()[settings().channel];
  setWindowTitle("Селективный вольтметр - " + channel.name);
  unit_text_->SetText(channel.unit);
  channel_->SetChannel(settings().channel);
  averaging_->setCurrentIndex(static_cast<int>(settings().averaging));
  automatic_->setChecked(settings().automatic);
  centre_->setEnabled(!settings().automatic);
  band_->setEnabled(!settings().automatic);
  ShowNumber(*centre_, settings().centre_hz);
  ShowNumber(*band_, settings().band_hz);
  if (!IsInitialised()) ShowValues({});

  MeasureBy(PlanFor(settings(), channel.rate_hz), source);
}

void MainDialog::CollectSettings(Settings& settings) {
  // Thus manual tuning begins where the automatic one stood.
  if (!settings.automatic) return;
  settings.centre_hz = centre_->Value();
  settings.band_hz = band_->Value();
}

void MainDialog::OnUnitEvent(const unit::UnitCommand& command) {
  switch (command.code) {
    case kSetChannel:
      return ChooseChannel(kChannel, command.Integer());
    case kSetAveraging:
      return ChooseAveraging(command.Integer());
    case kSetAutomatic:
      return ChooseAutomatic(command.value != 0);
    case kSetCentre:
      return ChooseCentre(command.value);
    case kSetBand:
      return ChooseBand(command.value);
  }
}

Reading MainDialog::Measure(frame::Block& block) {
  if (settings().automatic) return engine_.MeasureFundamental(block.samples[0], block.shape.rate_hz);
  return engine_.MeasureAt({settings().centre_hz, settings().band_hz}, block.samples[0], block.shape.rate_hz);
}

void MainDialog::ShowReading(const Reading& reading) {
  ShowValues(reading);
  unit().SendResult(reading.rms);
  if (!settings().automatic) return;
  ShowNumber(*centre_, measurements::RoundToThreeDigits(reading.tuning.centre_hz));
  ShowNumber(*band_, measurements::RoundToThreeDigits(reading.tuning.band_hz));
}

void MainDialog::ChooseAveraging(int index) {
  Edit([&](Settings& s) { s.averaging = Averaging{index}; });
}

void MainDialog::ChooseAutomatic(bool automatic) {
  Edit([&](Settings& s) { s.automatic = automatic; });
}

void MainDialog::ChooseCentre(double hz) {
  Edit([&](Settings& s) { s.centre_hz = hz; });
}

void MainDialog::ChooseBand(double hz) {
  Edit([&](Settings& s) { s.band_hz = hz; });
}

void MainDialog::ShowValues(const Reading& reading) {
  const frame::ChannelInfo& channel = channels()[settings().channel];
  const frame::Digits digits =
      frame::DigitsFor(channel.max_level, channel.min_level, frame::kMeterDigits, kSpareDecimals);
  rms_->SetText("скз " + digits.Format(reading.rms));
  peak_->SetText("пик " + digits.Format(reading.peak));
}

}  // namespace qelora::selgauge
