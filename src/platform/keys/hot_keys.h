#pragma once

#include <QKeyCombination>
#include <QObject>
#include <QWidget>
#include <functional>
#include <memory>

namespace qelora::platform {

/// Keys that act whichever program has the focus. Under X11 they are grabbed for the whole desktop; elsewhere, and when
/// another program holds a key, they act in this program's windows only. A key that is held down acts once.
class HotKeys : public QObject {
 public:
  /// The window becomes the parent. The keys are given back when this object ends.
  explicit HotKeys(QWidget* window);
  ~HotKeys() override;

  /// Takes a function key, a Latin letter, a digit or the space bar, with any of Ctrl, Shift and Alt.
  /// True when it acts on the whole desktop.
  bool Add(QKeyCombination key, const std::function<void()>& action);
  /// The same, but a key that cannot be grabbed acts nowhere.
  bool Grab(QKeyCombination key, const std::function<void()>& action);

 private:
  class Grabs;

  QWidget* window_;
  std::unique_ptr<Grabs> grabs_;
};

}  // namespace qelora::platform
