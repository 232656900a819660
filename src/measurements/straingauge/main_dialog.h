#pragma once

#include <QLineEdit>
#include <cmath>

#include "frame/result_channel.h"
#include "measurements/common/meter.h"
#include "measurements/straingauge/bridge.h"
#include "measurements/straingauge/settings.h"

namespace qelora::straingauge {

/// The strain meter: shows the smoothed value of a bridge, and publishes the unsmoothed one.
class MainDialog : public measurements::Meter<Settings, double> {
 public:
  MainDialog();

 private:
  void Validate(Settings& settings) const override { straingauge::Validate(settings); }
  void CollectSettings(Settings& settings) override;
  void OnApplyParameters(const Settings& previous, frame::SettingsSource source) override;
  void OnUnitEvent(const unit::UnitCommand& command) override;
  void OpenParameters() override;
  double Measure(frame::Block& block) override;
  void ShowReading(const double& value) override;
  void ClearReading() override;

  void LayOut();
  void Reset();
  void SetCalibrating(bool calibrating);
  void ShowValue();

  activex::CNumviewCtrl* value_;
  activex::CNumviewCtrl* unit_text_;
  measurements::ChannelBox* measured_;
  measurements::ChannelBox* reference_;
  QLineEdit* reset_target_;

  Bridge bridge_;
  frame::ResultChannel published_{port()};
  int block_length_ = 0;
  /// NaN while there is none.
  double shown_value_ = NAN;
  /// Whether the calibration file is read again when settings are next applied.
  bool reload_table_ = true;
};

}  // namespace qelora::straingauge
