#pragma once

#include <future>
#include <optional>
#include <vector>

#include "activex/levelbar/levelbar_ctrl.h"
#include "frame/result_channel.h"
#include "measurements/common/multi_meter.h"
#include "measurements/common/panels.h"
#include "measurements/vibgauge/dry_contact.h"
#include "measurements/vibgauge/protection_panel.h"
#include "measurements/vibgauge/settings.h"

namespace qelora::vibgauge {

/// The vibration meter: shows and publishes acceleration, velocity and displacement, and guards them by thresholds.
class MainDialog : public measurements::MultiMeter<Settings, VibrationChain> {
 public:
  MainDialog();

 private:
  // The window; in main_dialog_controls.cpp.
  void LayOut();
  void ChooseListed(int position);
  void ShowSettings() override;
  void ShowValues();

  void Validate(Settings& settings) const override;
  void OnApplyParameters(const Settings& previous, frame::SettingsSource source) override;
  void OnUnitEvent(const unit::UnitCommand& command) override;
  void OnServerModify(int reason) override;
  void OnClosing() override { contact_.Open(); }

  bool CanMeasure(const frame::ChannelInfo& channel) const override;
  void CopyRecordSettings(const Settings& from, Settings& to) const override;
  std::unique_ptr<VibrationChain> MakeEngine(const Settings& settings,
                                             const frame::ChannelInfo& channel) const override;
  frame::StartRule StartRule() const override;
  std::optional<Reading> Measure(VibrationChain& engine, frame::ChannelRecord& block) override;
  void MeasureAll(std::span<Job> jobs) override;
  std::vector<float> ValuesForHost(const Reading& reading, const Settings& settings) const override;
  void ShowReading(const Reading& reading) override;
  void ClearReading() override;

  void ConnectPin();
  void ConnectOutputs(int count);
  void DescribeOutputs();
  void CheckThresholds(const Reading& reading);
  void PressEmergencyKey();

  PerQuantity<activex::CNumpanelCtrl*> values_{};
  activex::CNumpanelCtrl* acceleration_unit_ = nullptr;
  activex::CFancycomboCtrl* channel_ = nullptr;
  activex::CLevelbarCtrl* level_ = nullptr;
  activex::CFancycomboCtrl* band_ = nullptr;
  activex::CFancycomboCtrl* value_kind_ = nullptr;
  activex::CFancycomboCtrl* averaging_ = nullptr;
  ProtectionPanel* protection_ = nullptr;
  /// By entry of `channel_`.
  std::vector<dataport::ChannelRef> listed_channels_;

  std::optional<Reading> reading_;
  DryContact contact_;
  std::future<void> key_press_;
  /// The quantities and, when it is published, the contact. A hosted meter has none.
  std::vector<frame::ResultChannel> outputs_;
  /// The reader's working arrays: for one record, and for many.
  std::vector<double> signal_;
  ChainBatch batch_;
};

}  // namespace qelora::vibgauge
