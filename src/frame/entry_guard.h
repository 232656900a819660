#pragma once

#include <QObject>

class QAbstractButton;

namespace qelora::frame {

/// Whether what is just being typed, in any window, is no value for its box or cell. That then has its former value
/// back, and a message says so. What would use the value must not go on, since the user meant another; nor may it while
/// such a message is yet to appear.
bool RefuseEntry();

/// An event filter for the whole application: the key that would end an entry, and in a dialog or with a popup open the
/// click too, first asks `RefuseEntry`, and does nothing else when that refuses. A main window's buttons act at once,
/// since "Стоп" is among them.
class EntryGuard : public QObject {
 public:
  using QObject::QObject;

  /// Has a button of a main window ask too, as it starts something with the values. While it is checked it would stop
  /// that, and acts at once.
  static void Hold(QAbstractButton& button);
  /// Has a main window ask as a dialog does, since it only edits.
  static void HoldWindow(QWidget& window);

  bool eventFilter(QObject* watched, QEvent* event) override;
};

}  // namespace qelora::frame
