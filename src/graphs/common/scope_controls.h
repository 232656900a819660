#pragma once

#include <QComboBox>
#include <QLineEdit>
#include <QPushButton>
#include <initializer_list>
#include <optional>

#include "graphs/common/column_controls.h"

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

/// An edit box for seconds. An entry that is no such number gives way to the interval that holds.
class IntervalBox : public QLineEdit {
 public:
  explicit IntervalBox(const ScopeWording& wording);

  /// Does not interrupt the user's typing.
  void ShowSeconds(double seconds);
  /// The number that the user has typed since the last call, if any.
  std::optional<double> TakeTyped();

 private:
  const int decimals_;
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

}  // namespace qelora::graphs
