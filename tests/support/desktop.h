#pragma once

#include <QByteArray>
#include <QPoint>
#include <QStringList>
#include <chrono>
#include <optional>

#include "support/process.h"

namespace qelora::test {

/// An X server of the test's own, without a window manager. While it lives, the processes that the test starts show
/// their windows there. The pointer lies in a corner, so no window has the keyboard until it is given it.
class Desktop {
 public:
  Desktop();
  ~Desktop();

  /// Gives the keyboard to the window of that process, as soon as it is shown.
  void Focus(qint64 process) const;
  /// Presses keys in turn, by xdotool's names: "ctrl+F1 Tab space".
  void Press(const QString& keys) const;
  /// Takes the pointer there and back.
  void Click(const QPoint& place) const;
  /// Leaves the pointer there with its left button down, until `LetGo`.
  void Press(const QPoint& place) const;
  void LetGo() const;

 private:
  std::optional<Process> server_;
  QByteArray outer_display_;
  QByteArray outer_wayland_;
  QByteArray outer_platform_;
};

}  // namespace qelora::test
