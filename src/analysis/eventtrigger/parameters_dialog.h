#pragma once

#include <QDialog>
#include <array>
#include <functional>
#include <vector>

#include "analysis/eventtrigger/settings.h"
#include "frame/chosen_channels.h"

class QFormLayout;
class QLabel;
class QLineEdit;

namespace qelora::activex {
class CChanpickCtrl;
class CTracklevelCtrl;
}  // namespace qelora::activex

namespace qelora::eventtrigger {

/// Edits a copy of the settings. Every change passes the validator at once, and all controls then show the outcome. It
/// keeps to the chosen channels while the server's list shifts.
class Param : public QDialog {
 public:
  /// The settings count in the list `channels`, and mean the `chosen` ones.
  Param(const Settings& settings, frame::ChannelList channels, frame::ChosenChannels chosen,
        dataport::CDataportCtrl& port, QWidget* parent);

  const Settings& settings() const { return settings_; }
  /// The list in which their indexes count.
  const frame::ChannelList& channels() const { return channels_; }
  const frame::ChosenChannels& chosen() const { return chosen_; }

  void accept() override;

 private:
  class NumberEdit;
  using Setter = std::function<void(float)>;

  /// An edit box beside a slider, which set the same number.
  struct SlidingNumber {
    QLabel* caption = nullptr;
    NumberEdit* edit = nullptr;
    activex::CTracklevelCtrl* slider = nullptr;

    void Show(double value, double lowest, double highest, double step) const;
  };

  void keyPressEvent(QKeyEvent* event) override;

  QWidget* NewSignalGroup();
  QWidget* NewBandGroup();
  QWidget* NewDetectorGroup();
  QWidget* NewOutputGroup();
  QWidget* NewSwitch(const char* name, const QString& text, std::uint8_t& is_on);
  NumberEdit* NewEdit(const QString& name, const QString& tool_tip, const Setter& set);
  SlidingNumber AddSlidingNumber(QFormLayout& form, const QString& name, const QString& tool_tip, const Setter& set);

  void ChooseVector(bool is_vector);
  void PickChannel(int picker, int channel);
  void SetEdge(EditedEdge edge, float hz);
  /// Validates the settings and shows them.
  void Refresh();
  void ShowSignal();

  Settings settings_;
  dataport::CDataportCtrl& port_;
  frame::ChannelList channels_;
  frame::ChosenChannels chosen_;

  /// The middle one also chooses a scalar signal.
  std::array<activex::CChanpickCtrl*, kVectorComponents> pickers_ = {};
  std::array<QLabel*, kVectorComponents> picker_captions_ = {};
  QLabel* rate_ = nullptr;
  QLabel* interval_ = nullptr;
  NumberEdit* compression_ = nullptr;
  NumberEdit* threshold_ = nullptr;
  SlidingNumber low_edge_;
  SlidingNumber high_edge_;
  SlidingNumber short_window_;
  SlidingNumber long_window_;
  std::vector<NumberEdit*> edits_;
};

}  // namespace qelora::eventtrigger
