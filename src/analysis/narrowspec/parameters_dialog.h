#pragma once

#include <QDialog>
#include <QLabel>

#include "analysis/common/parameter_controls.h"
#include "analysis/common/resolution_box.h"
#include "analysis/narrowspec/settings.h"

namespace qelora::narrowspec {

/// Edits a copy of the settings.
class ParametersDialog : public QDialog {
 public:
  ParametersDialog(const Settings& settings, frame::ChannelList channels, QWidget* parent);

  /// The user's choice, once the dialog is accepted.
  const Settings& settings() const { return edited_; }

  void accept() override;

 private:
  QLayout* NewAnalysisFields();
  QLayout* NewExtras();
  void ShowChannel();
  void ShowResolutions();

  Settings edited_;
  const int present_length_ = edited_.length;
  const frame::ChannelList channels_;

  QLabel* rate_ = new QLabel;
  QComboBox* channel_ = analysis::NewList("channel", channels_.Names(), edited_.channel);
  QComboBox* range_ = analysis::NewRangeList(edited_.decade);
  QComboBox* transform_ = analysis::NewList(edited_.transform);
  analysis::ResolutionBox* resolution_ = new analysis::ResolutionBox;
  analysis::AveragingTimeBox* averaging_time_ =
      new analysis::AveragingTimeBox(edited_.averaging_s, kShortestAveragingSeconds, kLongestAveragingSeconds);
  analysis::IntervalEdit* interval_ = new analysis::IntervalEdit(edited_.interval_s);
};

}  // namespace qelora::narrowspec
