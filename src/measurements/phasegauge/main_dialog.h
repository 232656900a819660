#pragma once

#include "frame/result_channel.h"
#include "measurements/common/meter.h"
#include "measurements/phasegauge/phase.h"
#include "measurements/phasegauge/settings.h"

namespace qelora::phasegauge {

/// The phase meter: shows and publishes by how much one channel lags another.
class MainDialog : public measurements::Meter<Settings, Phase> {
 public:
  MainDialog();

 private:
  void Validate(Settings& settings) const override { phasegauge::Validate(settings); }
  void OnApplyParameters(const Settings& previous, frame::SettingsSource source) override;
  void OnUnitEvent(const unit::UnitCommand& command) override;
  Phase Measure(frame::Block& block) override;
  void ShowReading(const Phase& phase) override;
  void ClearReading() override;

  void ShowValues(const Phase& phase);

  activex::CNumviewCtrl* angle_;
  activex::CNumviewCtrl* angle_unit_;
  activex::CNumviewCtrl* radians_;
  measurements::ChannelBox* reference_;
  measurements::ChannelBox* measured_;
  measurements::AveragingButtons* averaging_;

  PhaseMeter engine_;
  Phase last_;  ///< The reader's own.
  frame::ResultChannel published_{port()};
  bool host_wants_radians_ = false;
};

}  // namespace qelora::phasegauge
