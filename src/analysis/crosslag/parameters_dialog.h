#pragma once

#include <QComboBox>

#include "analysis/common/bounded_edit.h"
#include "analysis/common/cross_parameters_dialog.h"
#include "analysis/common/parameter_controls.h"
#include "analysis/crosslag/settings.h"

namespace qelora::crosslag {

/// Edits a copy of the settings.
class ParametersDialog : public analysis::CrossParametersDialog {
 public:
  ParametersDialog(const Settings& settings, const frame::ChannelList& channels, QWidget* parent);

  /// What the controls say.
  Settings Result() const;

 private:
  void OnChannelChosen() override;
  void AddGroups();
  void OnRangeChosen();
  void OnUpperEdgeLeft();
  void ShowDurations();
  /// Keeps the lower edge below the upper one, and that below half the rate.
  void LimitEdges();
  double DecadeRateHz() const;

  Settings edited_;
  QComboBox* const ranges_ = analysis::NewRangeList(edited_.decade);
  QComboBox* const durations_ = new QComboBox;
  analysis::AveragingTimeBox* const averaging_;
  analysis::BoundedEdit* const interval_;
  analysis::BoundedEdit* const sound_speed_;
  analysis::BoundedEdit* const zero_offset_;
  analysis::BoundedEdit* const lower_edge_;
  analysis::BoundedEdit* const upper_edge_;
};

}  // namespace qelora::crosslag
