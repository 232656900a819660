#pragma once

#include <QWidget>
#include <chrono>
#include <functional>
#include <span>

#include "analysis/windows/spectrum_info.h"
#include "frame/result_file.h"

class QHBoxLayout;
class QPushButton;
class QVBoxLayout;

namespace qelora::frame {
class CDialog_QEL;
}
namespace qelora::glchart {
class CGlchartCtrl;
}

namespace qelora::analysis {

/// A history may get a hundred results a second. All that come within this time are drawn at once.
inline constexpr std::chrono::milliseconds kRepaintDelay{80};

/// What the child windows of one analyser share. It outlives them.
struct WindowContext {
  Analyser analyser;
  frame::CDialog_QEL& host;
  glchart::CGlchartCtrl& main_chart;
  SpectrumInfo info = {};
  WindowPreferences preferences = {};
};

/// A floating window of an analyser: a view on the left and a column of controls on the right. It has no parent, so it
/// may lie behind the main window. Closing only hides it; Escape does nothing.
class ChildWindow : public QWidget {
  Q_OBJECT

 public:
  /// Sets the window up, starts it, shows it and tells the panel.
  void Open();
  /// Hides it and tells the panel. Both do nothing when the window already is so.
  void Close();
  bool IsOpen() const { return open_; }
  /// False while "Стоп" is pressed.
  bool IsRunning() const { return running_; }

  /// Takes captions and units from `info()`. Called on opening and whenever that changes.
  virtual void Retitle() = 0;
  /// Takes sizes and axes from `info()` and the main chart, and forgets what was fed. Called on opening, before
  /// `Retitle`, and whenever the measurement changes.
  virtual void Reset() = 0;
  /// Follows `context().preferences`, which were `earlier` until now.
  virtual void FollowPreferences(const WindowPreferences& /*earlier*/) {}
  /// One result, never empty. Called only while the window is open and running.
  virtual void Feed(std::span<const float> /*values*/) {}

 signals:
  void Closed();

 protected:
  explicit ChildWindow(WindowContext& context);

  WindowContext& context() const { return context_; }
  const SpectrumInfo& info() const { return context_.info; }

  /// The window's caption: the program's title, `subject` and the channel.
  QString Caption(const QString& subject) const;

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
  /// Called when the window has opened, and when it has closed.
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

  WindowContext& context_;
  QHBoxLayout* row_;
  QVBoxLayout* column_;
  QPushButton* stop_ = nullptr;
  bool open_ = false;
  bool running_ = true;
  bool placed_ = false;
};

}  // namespace qelora::analysis
