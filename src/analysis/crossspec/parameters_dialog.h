#pragma once

#include "analysis/common/cross_parameters_dialog.h"
#include "analysis/common/resolution_box.h"
#include "analysis/crossspec/settings.h"

namespace qelora::crossspec {

class ParametersDialog : public analysis::CrossParametersDialog {
 public:
  ParametersDialog(const Settings& settings, const QString& comment, const frame::ChannelList& channels,
                   QWidget* parent);

  /// What the user has chosen.
  Settings ChosenSettings() const;
  QString ChosenComment() const;

 private:
  static constexpr int kCommentCapacity = 200;

  void OnChannelChosen() override;
  void AddWindowSwitches();
  void OfferResolutions();

  Settings settings_;
  char16_t comment_[kCommentCapacity] = {};
  QComboBox* ranges_ = analysis::NewRangeList(settings_.decade);
  analysis::ResolutionBox* resolution_ = new analysis::ResolutionBox;
  analysis::AveragingTimeBox* averaging_time_ =
      new analysis::AveragingTimeBox(settings_.averaging_s, kShortestAveragingSeconds, kLongestAveragingSeconds);
};

}  // namespace qelora::crossspec
