#pragma once

#include "measurements/common/controls.h"
#include "measurements/common/multi_meter.h"
#include "measurements/common/panels.h"
#include "measurements/dcgauge/averager.h"
#include "measurements/dcgauge/settings.h"

namespace qelora::dcgauge {

/// The DC voltmeter: shows the mean of a channel and its standard deviation.
class MainDialog : public measurements::MultiMeter<Settings, Averager> {
 public:
  MainDialog();

 private:
  void Validate(Settings& wanted) const override;
  void OnApplyParameters(const Settings& previous, frame::SettingsSource source) override;
  std::unique_ptr<Averager> MakeEngine(const Settings& settings, const frame::ChannelInfo& channel) const override;
  frame::StartRule StartRule() const override;
  std::optional<Reading> Measure(Averager& engine, frame::ChannelRecord& block) override;
  std::vector<float> ValuesForHost(const Reading& reading, const Settings&) const override;
  void ShowReading(const Reading& reading) override;
  void ClearReading() override;
  void ShowSettings() override;

  activex::CNumpanelCtrl* value_;
  activex::CNumpanelCtrl* deviation_;
  activex::CNumpanelCtrl* unit_;
  measurements::ChannelBox* channel_;
  activex::CFancycomboCtrl* averaging_;
};

}  // namespace qelora::dcgauge
