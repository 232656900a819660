#pragma once

#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QToolButton>

#include "activex/numview/numview_ctrl.h"
#include "automation/Regulator/history_chart.h"
#include "automation/Regulator/settings.h"
#include "automation/Regulator/worker.h"
#include "frame/instrument.h"
#include "frame/stored_channels.h"
#include "measurements/common/switch_clicks.h"

namespace qelora::regulator {

/// Holds one channel at a set value, or on a profile, by driving one output.
class MainDialog : public frame::Instrument<Settings> {
 public:
  MainDialog();

 private:
  void Validate(Settings& settings) const override { regulator::Validate(settings, awaited_, channels()); }
  void TakeChannels(Settings& settings) override;
  void NameChannels(Settings& settings) const override {
    awaited_.Name(settings.input_channel, settings.input_channel_id, channels());
  }
  std::optional<QByteArray> LoadParameters() override;
  bool SaveParameters() override;
  void OnApplyParameters(const Settings& previous, frame::SettingsSource source) override;
  void OnUnitEvent(const unit::UnitCommand& command) override;
  /// Another program's coming and going disturbs neither the law nor the profile, but a seek of a played record does.
  void OnServerModify(int reason) override;
  void OnServerFileMode(int) override { ReconfigureAndRestart(); }
  void OnServerStartFile(int) override { ReconfigureAndRestart(); }
  void OpenParameters() override;
  void OnClosing() override {
    hide();  // The modules' host may be long in answering.
    worker_.ReleaseOutput();
  }

  void LayOut();
  void FollowInput();
  /// Beside other modules the DAC output that was chosen may have another number. While another module has taken its
  /// number, that is the one after the last.
  void FollowOutput();
  void ReconfigureAndRestart();
  /// Hands the settings to the worker. Without an output regulation goes off; `tell` also has the user told of that
  /// when it was off already.
  void ConnectOutput(bool tell);
  void SwitchRegulation(bool is_on);
  void ShowRegulation(bool is_on);
  void ShowChart(bool shown);
  void ShowLamp(bool is_lit);
  void ShowSetValue(double value);
  void ShowStep(const StepResult& step);
  void OnCutoff(const Cutoff& reason);

  activex::CNumviewCtrl* measured_;
  activex::CNumviewCtrl* unit_;
  QPushButton* regulate_;
  measurements::SwitchClicks regulate_clicks_{*regulate_};
  QLabel* lamp_;
  QLineEdit* set_value_;
  QLabel* set_unit_;
  QToolButton* expand_;
  HistoryChart* chart_;

  frame::StoredChannel dac_;  ///< The DAC output that was chosen. Its identity is 0 until it has been there.
  frame::AwaitedChannel awaited_;
  frame::ChannelInfo input_;       ///< As last listed.
  frame::ChannelInfo live_input_;  ///< The same, but for what was chosen in a record.
  frame::ResultQueue<StepResult> steps_{frame::Delivery::kEvery, this, &MainDialog::ShowStep};
  frame::ResultQueue<Cutoff> cutoffs_{frame::Delivery::kEvery, this, &MainDialog::OnCutoff};
  Worker worker_{port(),
                 {.take_result = [this](const StepResult& step) { steps_.Post(step); },
                  .on_cutoff = [this](Cutoff reason) { cutoffs_.Post(reason); }}};
};

}  // namespace qelora::regulator
