#pragma once

#include <QCheckBox>
#include <QComboBox>
#include <optional>

#include "measurements/common/meter.h"
#include "measurements/selgauge/selective.h"
#include "measurements/selgauge/settings.h"

namespace qelora::selgauge {

/// The selective voltmeter: shows the RMS value of one frequency of a channel, and the channel's peak.
class MainDialog : public measurements::Meter<Settings, Reading> {
 public:
  MainDialog();

 private:
  void Validate(Settings& settings) const override { selgauge::Validate(settings); }
  void OnApplyParameters(const Settings& previous, frame::SettingsSource source) override;
  void CollectSettings(Settings& settings) override;
  void OnUnitEvent(const unit::UnitCommand& command) override;
  Reading Measure(frame::Block& block) override;
  void ShowReading(const Reading& reading) override;
  void ClearReading() override;

  void LayOut();
  void ShowValues(const Reading& reading);
  /// What the meter has found by itself is shown rounded.
  void ShowTuning(const Tuning& tuning);

  activex::CNumviewCtrl* rms_;
  activex::CNumviewCtrl* peak_;
  activex::CNumviewCtrl* unit_text_;
  measurements::ChannelBox* channel_;
  QComboBox* averaging_ = new QComboBox;
  QCheckBox* automatic_ = new QCheckBox("Автоустановка");
  activex::CEntryboxCtrl* centre_ = new activex::CEntryboxCtrl;
  activex::CEntryboxCtrl* band_ = new activex::CEntryboxCtrl;

  SelectiveVoltmeter engine_;
  Reading last_;  ///< The reader's own.
  /// What the automatic tuning has found since it was switched on; the boxes show it rounded.
  std::optional<Tuning> found_;
};

}  // namespace qelora::selgauge
