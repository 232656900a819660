#pragma once

#include <QDialog>

#include "analysis/modalscope/checked_edit.h"
#include "analysis/modalscope/settings.h"

class QComboBox;

namespace qelora::modalscope {

/// Edits a copy of the settings, which still needs validating.
class SettingsDialog : public QDialog {
 public:
  /// The journal's columns cannot be chosen while it is shown.
  SettingsDialog(const Settings& settings, const frame::ChannelList& channels, bool is_journal_shown, QWidget* parent);

  const Settings& settings() const { return settings_; }

  void accept() override;

 private:
  QLayout* NewChannelRows();
  QWidget* NewDetectionGroup();
  QWidget* NewThresholdGroup();
  QWidget* NewJournalGroup();
  /// Shows the rates and the units of the chosen channels.
  void FollowChannels();

  Settings settings_;
  const frame::ChannelList channels_;
  QComboBox* decades_ = nullptr;
  CheckedEdit* noise_factor_ = nullptr;
  Pair<CheckedEdit*> levels_ = {};
  CheckedEdit* q_window_;
};

}  // namespace qelora::modalscope
