// The vibration meter's window.

#include <cmath>

#include "frame/value_format.h"
#include "measurements/common/controls.h"
#include "measurements/vibgauge/channels.h"
#include "measurements/vibgauge/main_dialog.h"
#include "measurements/vibgauge/watch.h"

namespace qelora::vibgauge {
namespace {

using measurements::NewCombo;
using measurements::NewPanel;
using measurements::ShowItem;

constexpr frame::DecimalLadder kDecimals{.top = 100, .fewest = 1, .most = 7};

QStringList BandTexts(double rate_hz) {
  QStringList texts;
  for (const Band& nominal : kBands) {
    const Band band = nominal.LimitedTo(rate_hz);
    texts << QString::asprintf("%.1f - %.1f Гц", band.low_hz, band.high_hz);
  }
  return texts;
}

QString ValueText(float value) {
  if (std::isnan(value)) return "No Data";
  return std::isfinite(value) ? frame::FormatByMagnitude(value, kDecimals) : measurements::kNoValueText;
}

}  // namespace

void MainDialog::LayOut() {
  values_ = {NewPanel("acceleration", "Виброускорение"), NewPanel("velocity", "Виброскорость"),
             NewPanel("displacement", "Виброперемещение")};
  acceleration_unit_ = NewPanel("acceleration_unit");
  channel_ = NewCombo("channel", "Канал измерений", {}, std::bind_front(&MainDialog::ChooseListed, this));
  level_ = new activex::CLevelbarCtrl;
  level_->setToolTip(measurements::kLevelHint);
  band_ = NewCombo("band", "Полосовой фильтр", {}, [this](int band) { Edit([&](Settings& s) { s.band = band; }); });
  value_kind_ = NewCombo("value_kind", "Отображаемая величина", {"Пиковое", "СКЗ", "Амплитуда"},
                         [this](int kind) { Edit([&](Settings& s) { s.value_kind = ValueKind{kind}; }); });
  averaging_ = NewCombo("averaging", "Время усреднения", {"Быстро 0.1 с", "Медленно 1 с", "Сверхмедленно 10 с"},
                        std::bind_front(&MainDialog::ChooseAveraging, this));

  QGridLayout* face = measurements::LayOutMeter(this,
                                                {{values_[kAcceleration], acceleration_unit_},
                                                 {values_[kVelocity], NewPanel({}, {}, kVelocityUnit)},
                                                 {values_[kDisplacement], NewPanel({}, {}, kDisplacementUnit)}},
                                                {channel_, level_, band_, value_kind_, averaging_});
  protection_ = new ProtectionPanel([this](const ProtectionPanel::Change& change) {
    Edit([&](Settings& s) {
      change(s);
      if (IsMultiChannel()) s.threshold_control = settings().threshold_control;
    });
  });
  face->addWidget(protection_, 1, 0, 1, 2);
}

void MainDialog::ChooseListed(int position) {
  const dataport::ChannelRef chosen = listed_channels_[position];
  // The list may have shifted since the user saw it.
  RefreshChannels();
  if (const std::optional<int> channel = channels().Locate(chosen)) ChooseChannel(*channel);
}

void MainDialog::ShowSettings() {
  const frame::ChannelInfo& channel = record().channel;
  const bool has_none = IsMultiChannel() && !record().HasChannel();
  setWindowTitle(kProgram.title + (has_none ? QString() : " - " + channel.Title()));
  // Blanks keep a single letter from filling its panel.
  acceleration_unit_->SetText(channel.unit.size() == 1 ? "  " + channel.unit + "  " : channel.unit);

  listed_channels_.clear();
  QStringList names;
  for (const int index : ListAccelerationChannels(channels())) {
    listed_channels_.push_back(channels()[index].Ref());
    names << channels()[index].name;
  }
  channel_->SetItems(names);
  channel_->SetCaption(CanMeasure(channel) || IsMultiChannel() ? channel.name : QString());

  band_->SetItems(BandTexts(channel.rate_hz));
  ShowItem(*band_, settings().band);
  ShowItem(*value_kind_, static_cast<int>(settings().value_kind));
  ShowItem(*averaging_, static_cast<int>(settings().averaging));
  value_kind_->setEnabled(!settings().threshold_control);
  averaging_->setEnabled(!settings().threshold_control);
  protection_->ShowSettings(settings(), contact_, channels().IsRecord());
  ShowValues();
}

void MainDialog::ShowValues() {
  const PerQuantity<float> values = ValuesOf(reading_.value_or(Reading{}), settings().value_kind);
  for (int i = 0; i < kQuantities; ++i) values_[i]->SetText(reading_ ? ValueText(values[i]) : QString());
  level_->SetLevel(port().CurLevel(record().index));
}

}  // namespace qelora::vibgauge
