#pragma once

#include <QButtonGroup>
#include <QCheckBox>
#include <QGridLayout>
#include <QLineEdit>
#include <QWidget>
#include <functional>
#include <optional>
#include <vector>

#include "activex/chanpick/chanpick_ctrl.h"
#include "activex/entrybox/entrybox_ctrl.h"
#include "activex/levelbar/levelbar_ctrl.h"
#include "activex/numview/numview_ctrl.h"
#include "frame/channel_list.h"
#include "measurements/common/averaging.h"

/// What the windows of the meters are made of. A `name` is the control's object name, a `hint` its tool tip.
namespace qelora::measurements {

inline constexpr char kLevelHint[] = "Интегральный уровень сигнала";
inline constexpr char kUnitHint[] = "Единица измерения";

/// Stands for a value that could not be measured.
inline constexpr char kNoValueText[] = "*****";

/// Of a unit's read-out, and of the column of controls.
inline constexpr int kUnitWidth = 72;
inline constexpr int kControlsWidth = 160;

/// The list from which a channel is chosen, and below it a bar that follows the level of that channel.
class ChannelBox : public QWidget {
  Q_OBJECT

 public:
  /// `name` goes to the list, and with "_level" to the bar. Without a `level_hint` there is no bar.
  ChannelBox(dataport::CDataportCtrl& port, const QString& name, const QString& hint, const QString& level_hint = {});

  /// The program's own channel, which stands for one that is not listed, shows as none.
  void SetChannel(int channel) { list_->SetChannel(port_.IsOwn(channel) ? -1 : channel); }
  /// A box that is not in use is greyed and shows no bar.
  void SetInUse(bool in_use);
  /// Takes the channels that the program publishes out of the list. Call it after each `SetChannel`.
  void HideOwnChannels(const frame::ChannelList& channels);

 signals:
  /// Only for the user's choice. `channel` is an index in the server's list.
  void ChannelPicked(int channel);

 private:
  dataport::CDataportCtrl& port_;
  activex::CChanpickCtrl* list_;
  activex::CLevelbarCtrl* level_ = nullptr;
};

/// A radio button for each kind of averaging up to `slowest`, named "fast", "slow" and "very_slow".
class AveragingButtons : public QWidget {
  Q_OBJECT

 public:
  explicit AveragingButtons(Averaging slowest);

  void SetAveraging(Averaging averaging);

 signals:
  /// Only for the user's choice.
  void AveragingPicked(qelora::measurements::Averaging averaging);

 private:
  QButtonGroup buttons_;
};

activex::CNumviewCtrl* NewReadout(const QString& name, const QString& hint = {}, const QString& text = {});

/// Shows a stored number. What the user is typing stays if it means that number.
void ShowNumber(activex::CEntryboxCtrl& box, float value);

/// `toggle` gets only the user's clicks.
QCheckBox* NewSwitch(const QString& name, const QString& text, const QString& hint, std::function<void(bool)> toggle);

/// Calls `commit` when the user has typed into the box and then presses Enter or leaves it; with nothing when the text
/// is no number, of which `frame::EntryGuard` tells. A box that was only visited commits nothing, since its rounded
/// text would replace a finer value.
void OnNumberTyped(QLineEdit* box, std::function<void(std::optional<double>)> commit);

/// Does not interrupt the user's typing, nor end the selection of a text that stays.
void ShowUnlessTyping(QLineEdit& box, const QString& text);

struct ReadoutRow {
  QWidget* value;
  /// Null when the unit of the row above holds for this one too.
  QWidget* unit = nullptr;
};

/// The face of a meter: read-outs with their units on the left, a column of controls on the right. Returns the window's
/// layout, of one row and two columns, to which further rows may be added.
QGridLayout* LayOutMeter(QWidget* window, const std::vector<ReadoutRow>& readouts,
                         const std::vector<QWidget*>& controls);

}  // namespace qelora::measurements
