#pragma once

#include <QTimer>
#include <vector>

#include "devices/devhub/converter/channel.h"
#include "devices/devhub/pages/tab.h"
#include "formats/sensors_config.h"

class QCheckBox;
class QComboBox;
class QLabel;

namespace qelora::activex {
class CLevelbarCtrl;
}

namespace qelora::devhub {

bool IsChannelOnClipboard();

/// An input's name, unit, calibration and switches, with its live level. Every edit goes into the channel at once, and
/// `Revert` undoes all but the steps of the gain.
class CChannelTab : public CTab {
 public:
  explicit CChannelTab(converter::channel& input);

  void CopyChannelToClipboard();
  void PasteChannelFromClipboard();

  void Revert() override { channel_.Revert(description_); }

 private:
  using Setter = void (converter::channel::*)(float);
  using Condition = bool (*)(float);

  /// A sensitivity takes no zero, which would count as 1.
  QLineEdit* NewNumberBox(
      const QString& name, Setter set, Condition condition = [](float) { return true; });
  QLayout* NewGainButtons();
  void LayOut();
  void ConnectSwitches();

  void TakeSensor(int index);
  void TakeUnit(int index);
  /// Empties its box, which OK then refuses: the former sensor's sensitivity would be wrong for the new one.
  void AskForSense();
  void Fill();
  void ShowSwitches();
  void ShowLevel();

  converter::channel& channel_;
  const converter::Description description_;
  std::vector<formats::SensorRecord> sensors_;
  QComboBox* const name_;
  QComboBox* const unit_;
  QCheckBox* const on_;
  QCheckBox* const differential_;
  QLineEdit* const sense_;
  QLineEdit* const reference_;
  QLineEdit* const shift_;
  QLineEdit* const amplify_;
  QLineEdit* const correction_;
  activex::CLevelbarCtrl* const level_;
  QLabel* const range_;
  QCheckBox* const icp_;
  QTimer level_timer_;
};

}  // namespace qelora::devhub
