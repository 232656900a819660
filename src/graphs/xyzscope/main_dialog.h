#pragma once

#include <QCheckBox>
#include <array>

#include "activex/chanpick/chanpick_ctrl.h"
#include "graphs/common/scope_dialog.h"
#include "graphs/common/unchosen_ranges.h"
#include "graphs/xyzscope/plot.h"
#include "graphs/xyzscope/settings.h"

namespace qelora::xyzscope {

/// Shows three channels against time or against each other.
class MainDialog : public graphs::ScopeDialog<Settings> {
 public:
  MainDialog();

 private:
  void Validate(Settings& settings) const override { xyzscope::Validate(settings, channels()); }
  void CollectSettings(Settings& settings) override;
  void OnApplyParameters(const Settings& previous, frame::SettingsSource source) override;
  void OnServerModify(int reason) override;
  void OnUnitEvent(const unit::UnitCommand& command) override;
  void keyPressEvent(QKeyEvent* event) override;

  QWidget* NewColumn();
  void ChooseChannel(int axis, int channel);
  void ShowView(int view);
  /// By axis, whether the view leaves it out: that channel is only recorded.
  std::vector<bool> UnseenAxes() const;
  /// Of all channels in the view. Without one of them there is no sweep.
  bool HasSignals() const;
  void StartReading(const graphs::TimeBase& base, frame::SettingsSource source);
  void ShowBlock(const frame::Block& block);
  void CreateMissingSettingsFile();

  Plot* plot_;
  QComboBox* view_;
  QCheckBox* square_;
  std::array<activex::CChanpickCtrl*, kAxes> pickers_{};
  std::array<graphs::ChannelLevel*, kAxes> levels_{};

  graphs::UnchosenRanges unscaled_;  ///< By axis.
  frame::ReadPlan plan_;
  double rate_hz_ = 0;
  frame::ResultQueue<frame::Block> blocks_{frame::Delivery::kLatest, this, &MainDialog::ShowBlock};
};

}  // namespace qelora::xyzscope
