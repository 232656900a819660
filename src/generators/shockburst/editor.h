#pragma once

#include "frame/editable_table.h"
#include "generators/common/control/channel_setup.h"
#include "generators/common/shocks/profile_editor.h"
#include "generators/shockburst/profile.h"

class QButtonGroup;
class QComboBox;
class QLabel;
class QPushButton;

namespace qelora::shockburst {

/// Edits the burst, the control channel and the table of the mode. An edited cell applies the working copy at once.
class CShockburstEditor : public shaker::ShockProfileEditor {
 public:
  /// The channels too outlive the editor's use.
  CShockburstEditor(const shaker::SHAKERINFO& shaker, const shaker::ChannelSetup& channels, QWidget* parent);

  /// As it was last applied or loaded.
  const BURSTPROFILE& Profile() const { return applied_; }
  bool HasEdits() const override { return working_ != applied_; }
  /// Applies it, within the editor's ranges. An empty unit stands for that of the control channel.
  void Load(const BURSTPROFILE& profile, const QString& unit);

 private:
  void ScaleAccelerations(double factor) override;
  void Apply() override;
  void Revert() override;
  void ShowProfile() override;

  QLayout* BuildFields();
  QLayout* BuildTable();
  void ListChannels();
  void ShowTable();
  void OnCellEdited(int row, int column);
  /// Has the function change the table of the mode, and shows the outcome.
  template <typename Function>
  void ChangeTable(Function change);

  const shaker::ChannelSetup& channels_;
  std::vector<shaker::CHANNELINFO> candidates_;
  BURSTPROFILE applied_;
  BURSTPROFILE working_;

  shaker::IndicatorGroup* burst_;
  Lamp* amplitude_;
  QComboBox* control_;
  QButtonGroup* mode_;
  QLabel* table_caption_;
  frame::CListCtrlEx* table_;
  QPushButton* normalise_;
};

}  // namespace qelora::shockburst
