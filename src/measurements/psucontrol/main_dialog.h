#pragma once

#include <QButtonGroup>
#include <QLayout>
#include <QPushButton>
#include <array>
#include <optional>

#include "activex/lampctl/lampctl_ctrl.h"
#include "activex/numview/numview_ctrl.h"
#include "frame/instrument.h"
#include "measurements/common/switch_clicks.h"
#include "measurements/psucontrol/settings.h"
#include "measurements/psucontrol/worker.h"

namespace qelora::psucontrol {

/// The control panel of the laboratory power supply.
class MainDialog : public frame::Instrument<Settings> {
 public:
  MainDialog();

 private:
  enum class Mode {
    kSearching,
    kReadings,
    kLimits,  ///< The indicators hold the limits, and the user edits them.
  };

  void Validate(Settings&) const override {}
  void OnApplyParameters(const Settings& previous, frame::SettingsSource source) override;
  void OnUnitEvent(const unit::UnitCommand& command) override;
  void OnClosing() override;

  QLayout* NewIndicators();
  QLayout* NewButtons();
  void ConnectControls();
  void Want(Setting setting, int value);
  void SwitchOutputs();

  void OnFound(const std::optional<QString>& model);
  void OnMeterUpdate(const Snapshot& snapshot);
  void ToggleLimitMode();
  bool IsEdited(Quantity limit) const;
  /// The host may change a limit while the user edits others.
  void ShowLimits();
  void SetMode(Mode mode);
  void ShowValues(const Values& values);
  void ShowState();

  std::array<activex::CLampctlCtrl*, kQuantities.size()> indicators_{};
  std::array<activex::CNumviewCtrl*, 2> regulation_{};
  QButtonGroup tracking_;
  QButtonGroup digital_supply_;
  QPushButton* outputs_ = new QPushButton;
  measurements::SwitchClicks outputs_clicks_{*outputs_};
  QPushButton* beep_ = nullptr;
  QPushButton* limits_ = nullptr;

  Mode mode_ = Mode::kSearching;
  Snapshot known_;
  Values offered_limits_{};  ///< As the indicators have shown them for editing.
  frame::ResultQueue<std::optional<QString>> found_{frame::Delivery::kLatest, this, &MainDialog::OnFound};
  frame::ResultQueue<Snapshot> updates_{frame::Delivery::kLatest, this, &MainDialog::OnMeterUpdate};
  std::optional<Worker> worker_;
};

}  // namespace qelora::psucontrol
