#pragma once

#include <QWidget>
#include <chrono>
#include <functional>

#include "frame/result_file.h"

class QHBoxLayout;
class QPushButton;
class QVBoxLayout;

namespace qelora::frame {
class CDialog_QEL;
}

namespace qelora::analysis {

/// A history may get a hundred results a second. All that come within this time are drawn at once.
inline constexpr std::chrono::milliseconds kRepaintDelay{80};

/// A floating window of a program: a view on the left and a column of controls on the right. It has no parent, so it
/// may lie behind the main window. Closing only hides it; Escape does nothing.
class FloatingWindow : public QWidget {
  Q_OBJECT

 public:
  /// Sets the window up, starts it, shows it and tells the panel.
  void Open();
  /// Hides it and tells the panel. Both do nothing when the window already is so.
  void Close();
  bool IsOpen() const { return open_; }
  /// False while "Стоп" is pressed.
  bool IsRunning() const { return running_; }

 signals:
  void Closed();

 protected:
  /// `host` outlives the window. Whoever owns it closes it when the host has finished, so that the panel is told.
  explicit FloatingWindow(frame::CDialog_QEL& host);

  frame::CDialog_QEL& host() const { return host_; }

  /// Puts the view into the window. It gets the object name "view".
  void SetView(QWidget* view);
  /// Each of these appends to the column. A control with `stretch` takes the height that is left.
  void AddControl(QWidget* control, int stretch = 0);
  void AddLabel(const QString& text);
  QPushButton* AddButton(const QString& name, const QString& text, std::function<void()> action);
  /// "Выход"
  QPushButton* AddExitButton();
  /// "Старт" and "Стоп"; the first calls `OnStart`.
  void AddStartAndStop();

  virtual void OnStart() {}
  /// Called before the window is shown, when it has opened, and when it has closed.
  virtual void OnOpening() {}
  virtual void OnOpened() {}
  virtual void OnClosed() {}
  /// What Enter does.
  virtual void OnEnter() {}
  /// False for a window that stays unseen while the program is hosted.
  virtual bool ShowsWhenHosted() const { return true; }

  /// Asks for a path and calls `write`; tells the user when that returns false.
  void SaveAs(const frame::ResultDialog& dialog, const std::function<bool(const QString& path)>& write);

  void closeEvent(QCloseEvent* event) override;
  void keyPressEvent(QKeyEvent* event) override;

 private:
  void SetRunning(bool running);

  frame::CDialog_QEL& host_;
  QHBoxLayout* row_;
  QVBoxLayout* column_;
  QPushButton* stop_ = nullptr;
  bool open_ = false;
  bool running_ = true;
  bool placed_ = false;
};

}  // namespace qelora::analysis
