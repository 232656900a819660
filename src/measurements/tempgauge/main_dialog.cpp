#include "measurements/tempgauge/main_dialog.h"

#include <QLabel>
#include <cmath>

#include "frame/controls.h"
#include "platform/files.h"
#include "platform/numbers.h"
#include "qxadc/device_type.h"
#include "server/shared/server_info.h"

namespace qelora::tempgauge {
namespace {

using measurements::ChannelBox;
using measurements::NewReadout;

const frame::RemoteFields<Settings> kRemoteFields{
    {0, &Settings::measured, &Settings::measured_id},
    {1, &Settings::reference, &Settings::reference_id},
    {2, &Settings::sensor},
    {3, &Settings::offset_deg},
};

constexpr char kDegrees[] = "град";

QString TemperatureText(double celsius) {
  return std::isfinite(celsius) ? platform::FormatNumber(u"t %6.2f", celsius) : "No Data";
}

/// Direct current needs an input that has a current source, be that on or off.
bool HasCurrentSource(dataport::CDataportCtrl& port, int channel) {
  if (port.Kind(channel) != dataport::ChannelKind::kAdc) return false;
  if (port.IsPlayed(channel)) return qxadc::TraitsOf(port.PointAllInfo().FileChan[channel].device_type).has_icp;
  return port.GetICP(port.NumModule(channel), port.NumPhChan(channel)) >= 0;
}

}  // namespace

MainDialog::MainDialog()
    : Meter(kProgram),
      temperature_(NewReadout("temperature", "Значение температуры", TemperatureText(NAN))),
      measured_(new ChannelBox(port(), "measured", "Выберите измерительный канал")),
      reference_(new ChannelBox(port(), "reference", "Выберите опорный канал")) {
  LayOut();
  ConnectChannelBox(measured_, &Settings::measured, &Settings::measured_id);
  ConnectChannelBox(reference_, &Settings::reference, &Settings::reference_id);
  ConnectField(sensor_, &QComboBox::activated, &Settings::sensor);
  ConnectField(offset_, &activex::CEntryboxCtrl::ValueChanged, &Settings::offset_deg);
}

void MainDialog::LayOut() {
  frame::Named(sensor_, "sensor", "Тип используемого сопротивления");
  for (const Sensor& sensor : kSensors) sensor_->addItem(sensor.name);
  offset_->setObjectName("offset");

  auto* offset_row = new QWidget;
  offset_row->setToolTip("Поправка канала в градусах");
  auto* row = new QHBoxLayout(offset_row);
  row->setContentsMargins({});
  row->addWidget(offset_);
  row->addWidget(new QLabel(kDegrees));
  measurements::LayOutMeter(this, {{temperature_, NewReadout("unit", {}, " °C ")}},
                            {measured_, reference_, sensor_, offset_row});
}

void MainDialog::OnApplyParameters(const Settings&, frame::SettingsSource source) {
  measured_->SetChannel(settings().measured);
  reference_->SetChannel(settings().reference);
  sensor_->setCurrentIndex(settings().sensor);
  measurements::ShowNumber(*offset_, settings().offset_deg);

  const frame::ChannelInfo& measured = channels()[settings().measured];
  const bool is_direct = HasCurrentSource(port(), settings().measured);
  circuit_ = {is_direct ? Excitation::kDirect : Excitation::kAlternating, kSensors[settings().sensor],
              settings().offset_deg};
  engine_.TurnTo(settings().measured_id, channels().IsRecord());
  published_.DescribeAsResultOf(measured, {.title = "Темп.", .unit = kDegrees, .max_level = 200, .min_level = 0.01f});
  MeasureBy(PlanFor(settings(), measured.rate_hz), source);
}

std::optional<QByteArray> MainDialog::LoadParameters() {
  const std::optional<QByteArray> block = Meter::LoadParameters();
  if (block) engine_.TurnTo(frame::FromBytes<Settings>(*block).measured_id);
  const QString stored = platform::ReadTextLines(KindPath()).value_or(QStringList()).value(0);
  engine_.kind().SetNominalOhms(platform::ParseNumber(stored).value_or(0));
  return block;
}

bool MainDialog::SaveParameters() {
  // While a record plays, that of the live channel.
  engine_.TurnTo(chosen().Stored(channels()).front().id);
  const QString nominal_ohms = QString::number(engine_.kind().NominalOhms());
  const bool has_kind = platform::WriteTextFile(KindPath(), nominal_ohms, platform::TextEncoding::kAnsi);
  return Meter::SaveParameters() && has_kind;
}

QString MainDialog::KindPath() const {
  return SettingsPath().chopped(qstrlen("cfg")) + "ohm";
}

void MainDialog::OnUnitEvent(const unit::UnitCommand& command) {
  Obey(kRemoteFields, command);
}

double MainDialog::Measure(frame::Block& block) {
  const auto take = circuit_.excitation == Excitation::kDirect ? measurements::ConstantIn : measurements::SignalIn;
  const double celsius =
      block.result == dataport::ReadCode::kHasNan ? NAN : engine_.Measure(circuit_, take(block, 0), take(block, 1));
  published_.PutRamp(block, celsius);
  return celsius;
}

void MainDialog::ShowReading(const double& celsius) {
  temperature_->SetText(TemperatureText(celsius));
  unit().SendResult(celsius);
}

void MainDialog::ClearReading() {
  temperature_->SetText(TemperatureText(NAN));
}

}  // namespace qelora::tempgauge
