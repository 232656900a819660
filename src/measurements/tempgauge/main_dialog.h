#pragma once

#include <QComboBox>

#include "frame/result_channel.h"
#include "measurements/common/meter.h"
#include "measurements/tempgauge/settings.h"
#include "measurements/tempgauge/thermometer.h"

namespace qelora::tempgauge {

/// The resistance thermometer: shows and publishes a sensor's temperature in °C.
class MainDialog : public measurements::Meter<Settings, double> {
 public:
  MainDialog();

 private:
  void Validate(Settings& settings) const override { tempgauge::Validate(settings); }
  void OnApplyParameters(const Settings& previous, frame::SettingsSource source) override;
  std::optional<QByteArray> LoadParameters() override;
  bool SaveParameters() override;
  void OnUnitEvent(const unit::UnitCommand& command) override;
  double Measure(frame::Block& block) override;
  void ShowReading(const double& celsius) override;
  void ClearReading() override;

  void LayOut();
  /// Of the file with the sensor's kind, beside the settings.
  QString KindPath() const;

  activex::CNumviewCtrl* temperature_;
  measurements::ChannelBox* measured_;
  measurements::ChannelBox* reference_;
  QComboBox* sensor_ = new QComboBox;
  activex::CEntryboxCtrl* offset_ = new activex::CEntryboxCtrl;

  Circuit circuit_;
  Thermometer engine_;
  frame::ResultChannel published_{port()};
};

}  // namespace qelora::tempgauge
