#pragma once

#include <QDialog>

#include "analysis/common/parameter_controls.h"
#include "analysis/octavespec/settings.h"

namespace qelora::octavespec {

/// Edits a copy of the settings.
class ParametersDialog : public QDialog {
 public:
  ParametersDialog(const Settings& settings, const frame::ChannelList& channels, QWidget* parent);

  /// The user's choice, once the dialog is accepted.
  const Settings& settings() const { return edited_; }

  void accept() override;

 private:
  QLayout* NewAnalysisFields(QComboBox* channel);
  QLayout* NewWeightingRow();
  QLayout* NewExtras();

  Settings edited_;
  analysis::AveragingTimeBox* averaging_time_ =
      new analysis::AveragingTimeBox(edited_.averaging_s, kShortestAveragingSeconds, kLongestAveragingSeconds);
  analysis::IntervalEdit* interval_ = new analysis::IntervalEdit(edited_.interval_s);
};

}  // namespace qelora::octavespec
