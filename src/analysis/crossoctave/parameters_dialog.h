#pragma once

#include "analysis/common/cross_parameters_dialog.h"
#include "analysis/common/parameter_controls.h"
#include "analysis/crossoctave/settings.h"

namespace qelora::crossoctave {

/// Edits a copy of the settings.
class ParametersDialog : public analysis::CrossParametersDialog {
 public:
  ParametersDialog(const Settings& settings, const frame::ChannelList& channels, QWidget* parent);

  Settings ChosenSettings() const;

 private:
  Settings settings_;
  analysis::AveragingTimeBox* const averaging_time_ =
      new analysis::AveragingTimeBox(settings_.averaging_s, kShortestAveragingSeconds, kLongestAveragingSeconds);
};

}  // namespace qelora::crossoctave
