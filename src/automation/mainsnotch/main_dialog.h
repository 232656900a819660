#pragma once

#include <QComboBox>
#include <optional>
#include <vector>

#include "activex/grid/grid_ctrl.h"
#include "analysis/common/picture_rows.h"
#include "automation/mainsnotch/notch.h"
#include "automation/mainsnotch/settings.h"
#include "frame/result_channel.h"
#include "measurements/common/meter.h"

namespace qelora::mainsnotch {

struct Reading {
  std::optional<Mains> mains;
  double end_s = 0;
};

/// The adaptive mains filter: publishes a channel without its hum, and shows the hum's frequency and amplitude.
class MainDialog : public measurements::Meter<Settings, Reading> {
 public:
  MainDialog();

 private:
  void Validate(Settings& settings) const override { mainsnotch::Validate(settings, channels()); }
  void OnApplyParameters(const Settings& previous, frame::SettingsSource source) override;
  void OnUnitEvent(const unit::UnitCommand& command) override;
  void OnServerModify(int reason) override;
  void OnServerSetTime(float time_s) override;
  Reading Measure(frame::Block& block) override;
  void ShowReading(const Reading& reading) override;
  void ClearReading() override { ShowEstimates(std::nullopt); }

  void LayOut();
  void SetUpChart();
  void ListChannels();
  void ShowEstimates(const std::optional<Mains>& mains);

  activex::CNumviewCtrl* frequency_;
  activex::CNumviewCtrl* amplitude_;
  activex::CNumviewCtrl* unit_;
  activex::CLevelbarCtrl* level_;
  QComboBox* channel_;
  QComboBox* frequency_length_;
  QComboBox* averaging_length_;
  grid::CGridCtrl* chart_;
  std::vector<float> frequencies_;  ///< One for each step, the newest first.
  analysis::RowClock step_clock_;

  std::optional<Notch> notch_;
  frame::ResultChannel published_{port()};
  float rate_hz_ = 0;
  std::int64_t last_end_ = 0;  ///< Of the last block.
};

}  // namespace qelora::mainsnotch
