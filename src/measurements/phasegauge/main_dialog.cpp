#include "measurements/phasegauge/main_dialog.h"

#include <cmath>

#include "platform/numbers.h"

namespace qelora::phasegauge {
namespace {

using measurements::AveragingButtons;
using measurements::ChannelBox;
using measurements::NewReadout;

const frame::RemoteFields<Settings> kRemoteFields{
    {0, &Settings::reference, &Settings::reference_id},
    {1, &Settings::measured, &Settings::measured_id},
    {2, &Settings::averaging},
};
constexpr int kSetRadians = 3;

constexpr char kPhaseHint[] = "Значение фазы";

struct AngleUnit {
  double per_degree;
  const char16_t* format;
  const char* text;
};

/// The largest of degree, minute and second of which the angle has more than one.
AngleUnit UnitFor(double degrees) {
  constexpr AngleUnit kDegree{1, u"Ф %5.3f", "Град"};
  constexpr AngleUnit kMinute{60, u"Ф %7.2f", "мин"};
  constexpr AngleUnit kSecond{3600, kMinute.format, "сек"};
  if (std::abs(degrees) > 1) return kDegree;
  return std::abs(degrees) * kMinute.per_degree > 1 ? kMinute : kSecond;
}

}  // namespace

MainDialog::MainDialog()
    : Meter(kProgram),
      angle_(NewReadout("angle", kPhaseHint)),
      angle_unit_(NewReadout("angle_unit")),
      radians_(NewReadout("radians", kPhaseHint)),
      reference_(new ChannelBox(port(), "reference", "Выберите опорный канал",
                                "Интегральный уровень сигнала опорного канала")),
      measured_(new ChannelBox(port(), "measured", "Выберите измерительный канал",
                               "Интегральный уровень сигнала измеритнльного канала")),
      averaging_(new AveragingButtons(Averaging::kSlow)) {
  measurements::LayOutMeter(this, {{angle_, angle_unit_}, {radians_, NewReadout("radians_unit", {}, "Рад")}},
                            {reference_, measured_, averaging_});
  angle_unit_->SetText(UnitFor(0).text);
  ClearReading();
  ConnectChannelBox(reference_, &Settings::reference, &Settings::reference_id);
  ConnectChannelBox(measured_, &Settings::measured, &Settings::measured_id);
  ConnectField(averaging_, &AveragingButtons::AveragingPicked, &Settings::averaging);
}

void MainDialog::OnApplyParameters(const Settings&, frame::SettingsSource source) {
  if (!channels().HasForeign()) return CloseWithoutChannels();
  const frame::ChannelInfo& reference = channels()[settings().reference];
  setWindowTitle(
      QString("%1 - ( %2 / %3 )").arg(kProgram.title, reference.Title(), channels()[settings().measured].Title()));
  reference_->SetChannel(settings().reference);
  reference_->HideOwnChannels(channels());
  measured_->SetChannel(settings().measured);
  measured_->HideOwnChannels(channels());
  averaging_->SetAveraging(settings().averaging);

  published_.DescribeAsResultOf(reference, {.title = "Фаза", .unit = "град", .max_level = 200, .min_level = 0.001f});
  MeasureBy(PlanFor(settings(), reference.rate_hz), source);
}

void MainDialog::OnUnitEvent(const unit::UnitCommand& command) {
  if (command.code == kSetRadians) host_wants_radians_ = command.Integer() != 0;
  Obey(kRemoteFields, command);
}

Phase MainDialog::Measure(frame::Block& block) {
  if (!block.continues) last_ = {};
  last_ = engine_.Measure({block.samples[0], block.levels[0]}, {block.samples[1], block.levels[1]}, last_);
  published_.PutConstant(block, last_.Degrees());
  return last_;
}

void MainDialog::ShowReading(const Phase& phase) {
  unit().SendResult(host_wants_radians_ ? phase.radians : phase.Degrees());
  if (std::isnan(phase.radians)) return ClearReading();
  ShowValues(phase);
}

void MainDialog::ClearReading() {
  for (activex::CNumviewCtrl* readout : {angle_, radians_}) {
    readout->SetText(QString("Ф ") + measurements::kNoValueText);
  }
}

void MainDialog::ShowValues(const Phase& phase) {
  const AngleUnit unit = UnitFor(phase.Degrees());
  angle_->SetText(platform::FormatNumber(unit.format, phase.Degrees() * unit.per_degree));
  angle_unit_->SetText(unit.text);
  radians_->SetText(platform::FormatNumber(u"Ф %4.4f", phase.radians));
}

}  // namespace qelora::phasegauge
