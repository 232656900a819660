#pragma once

#include <QCheckBox>
#include <QMessageBox>
#include <QSlider>

#include "activex/chanpick/chanpick_ctrl.h"
#include "frame/dialog_qel.h"
#include "measurements/Listener/player.h"
#include "platform/wakeup.h"

namespace qelora::listener {

/// Lets the user hear one channel. It stores nothing, so its settings block is empty.
class MainDialog : public frame::CDialog_QEL {
 public:
  /// The name of the sound output stands in the title while no channel is played. Without an output the program ends.
  explicit MainDialog(std::optional<QString> output_name);

 private:
  QByteArray DefaultBlock() override { return {}; }
  QByteArray CollectBlock() override { return {}; }
  void ApplyBlock(const QByteArray& block, frame::SettingsSource source) override;
  void KeepChosen(frame::ChannelList& present) const override;

  void OnServerModify(int reason) override;
  void OnServerFileMode(int) override { Restart(); }
  void OnServerStartFile(int) override { Restart(); }
  void OnServerSetTime(float) override { Restart(); }

  void LayOut();
  void Restart();
  int WantedChannel() const;
  void Take(int channel);
  void ShowPlayed();
  void TakeLoudness();
  void ShowOutputFailure();

  const std::optional<QString> output_name_;
  activex::CChanpickCtrl* channel_;
  QSlider* volume_;
  QSlider* gain_;
  QCheckBox* mute_;
  QMessageBox* failure_;

  frame::ChannelInfo chosen_;  ///< As it was last listed.
  frame::ChannelInfo played_;  ///< That one, or in playback the record's at its place or picked there.
  platform::Wakeup output_failed_{[this] { ShowOutputFailure(); }};
  Player player_{port(), reader(), [this] { output_failed_.Ring(); }};
};

}  // namespace qelora::listener
