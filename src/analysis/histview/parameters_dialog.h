#pragma once

#include <QComboBox>
#include <QDialog>
#include <QLabel>

#include "analysis/histview/settings.h"

namespace qelora::histview {

/// Edits a copy of the settings.
class ParametersDialog : public QDialog {
 public:
  /// `measured` is the channel in use.
  ParametersDialog(const Settings& settings, frame::ChannelList channels, int measured, QWidget* parent);

  /// The user's choice, once the dialog is accepted. Another channel has no identity there, but its index.
  const Settings& settings() const { return edited_; }
  int ChosenIndex() const { return channel_->currentIndex(); }

  void accept() override;

 private:
  QWidget* NewConverterGroup();
  QWidget* NewMeasurementGroup();
  QWidget* NewTimesGroup();
  QWidget* NewLawsGroup();

  /// The read-outs of the chosen channel, and its steps on the chosen scale.
  void ShowChannel(float step);
  void ShowIntervals(float interval_s);

  Settings edited_;
  const frame::ChannelList channels_;
  const int measured_;

  QLabel* rate_ = new QLabel;
  QLabel* bits_ = new QLabel;
  QLabel* step_caption_ = new QLabel;
  QComboBox* channel_ = new QComboBox;
  QComboBox* step_ = new QComboBox;
  QComboBox* interval_ = new QComboBox;
};

}  // namespace qelora::histview
