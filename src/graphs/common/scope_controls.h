#pragma once

#include <QComboBox>
#include <QLineEdit>
#include <QPushButton>
#include <initializer_list>
#include <optional>

#include "activex/levelbar/levelbar_ctrl.h"
#include "server/dataport/dataport.h"

/// What the oscilloscopes' windows are made of. A `name` is the object name, a `hint` the tool tip.
namespace qelora::graphs {

inline constexpr QSize kSmallestWindow{200, 160};

/// All in which the programs' common controls differ.
struct ScopeWording {
  int interval_decimals;
  const char* fast_update;
  const char* slow_update;
  const char* update_hint;
  const char* stop_hint;
};

/// An edit box for seconds. A text that cannot become one gives way to the last number.
class IntervalBox : public QLineEdit {
 public:
  explicit IntervalBox(const ScopeWording& wording);

  /// Does not interrupt the user's typing.
  void ShowSeconds(double seconds);
  /// The number that the user has typed since the last call, if any.
  std::optional<double> TakeTyped();

 private:
  void CheckText();
  void ShowAccepted();

  const int decimals_;
  double accepted_s_ = 0;
};

/// The controls that both oscilloscopes have. Each program places them in its own column, which then owns them.
struct ScopeControls {
  explicit ScopeControls(const ScopeWording& wording);

  IntervalBox* interval;
  QPushButton* apply;
  QComboBox* decade;
  QComboBox* update;
  QPushButton* stop;
  QPushButton* record;
  QPushButton* exit;
};

/// A bar that follows the level of a channel.
class ChannelLevel : public activex::CLevelbarCtrl {
 public:
  ChannelLevel(dataport::CDataportCtrl& port, const QString& name, const QString& hint);

  void SetChannel(int channel) { channel_ = channel; }

 private:
  int channel_ = -1;
};

/// Leaves a list that has these entries alone, since it may be open.
void ShowEntries(QComboBox& list, const QStringList& entries, int current);

/// A narrow column of the controls, one below another and each one line high.
QWidget* NewControlColumn(const QList<QWidget*>& controls);

}  // namespace qelora::graphs
