#pragma once

#include <QTimer>

#include "frame/result_channel.h"
#include "frame/value_format.h"
#include "measurements/common/meter.h"
#include "measurements/freqgauge/frequency.h"
#include "measurements/freqgauge/settings.h"

namespace qelora::freqgauge {

/// The frequency meter: shows the frequency and period of one channel, and publishes the frequency.
class MainDialog : public measurements::Meter<Settings, Reading> {
 public:
  MainDialog();

 private:
  void Validate(Settings& settings) const override { freqgauge::Validate(settings); }
  void OnApplyParameters(const Settings& previous, frame::SettingsSource source) override;
  void OnUnitEvent(const unit::UnitCommand& command) override;
  void OnServerModify(int reason) override;
  Reading Measure(frame::Block& block) override;
  void ShowReading(const Reading& reading) override;
  void ClearReading() override;

  void ShowValues(const Reading& reading);

  activex::CNumviewCtrl* frequency_;
  activex::CNumviewCtrl* period_;
  measurements::ChannelBox* channel_;
  measurements::AveragingButtons* averaging_;

  Reading last_;  ///< The reader's own.
  frame::ResultChannel published_{port()};
  frame::Digits digits_;
  /// Runs while the server's list of channels is still changing.
  QTimer settling_;
};

}  // namespace qelora::freqgauge
