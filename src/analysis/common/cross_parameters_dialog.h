#pragma once

#include <QDialog>
#include <cstdint>
#include <span>

#include "frame/channel_list.h"

class QFormLayout;
class QGridLayout;
class QLabel;
class QVBoxLayout;

namespace qelora::analysis {

/// The frame of the cross analysers' parameters dialogs: on the left a form that begins with the sampling rate of
/// channel 1, on the right the switches of the floating windows, and the buttons below. As in parameter_controls.h, a
/// control writes straight into the field that it is given.
class CrossParametersDialog : public QDialog {
 protected:
  CrossParametersDialog(const QString& title, frame::ChannelList channels, QWidget* parent);

  void AddRow(const QString& label, QWidget* control);
  void AddWideRow(QWidget* control);
  /// The lists "channel1" and "channel2".
  void AddChannelRows(std::int32_t& first, std::int32_t& second);
  /// Appends to the right-hand column.
  void AddGroup(QWidget* group);
  /// The group of the windows that show one result at a time.
  void AddGraphSwitches(std::initializer_list<QWidget*> switches);
  /// The group of the switches "spectrogram0" to "spectrogram3" and, beside them, "spectrogram3d0" to "spectrogram3d3".
  /// Their order is modulus, real part, imaginary part, coherence.
  void AddSpectrogramSwitches(std::span<std::int32_t, 4> flat, std::span<std::int32_t, 4> spatial,
                              const QString& real_part_text);
  /// A further row of that group, for a window that exists only in 3-D.
  void AddSpatialSwitch(const char* name, const QString& text, std::int32_t& field);

  const frame::ChannelList& channels() const { return channels_; }
  /// The sampling rate that the dialog shows.
  double rate_hz() const { return rate_hz_; }
  /// The user has chosen another channel, and the rate has followed.
  virtual void OnChannelChosen() {}

 private:
  void ShowRate(int channel);

  const frame::ChannelList channels_;
  QFormLayout* form_;
  QVBoxLayout* groups_;
  QGridLayout* spectrograms_ = nullptr;
  QLabel* rate_label_;
  double rate_hz_ = 0;
};

}  // namespace qelora::analysis
