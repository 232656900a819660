#pragma once

#include <QMenu>
#include <QProgressBar>
#include <QSystemTrayIcon>

namespace qelora::recording {

/// A progress bar, 0 to 100 at first, with a line of text over it. With tray buttons, an icon in the desktop's tray
/// offers them and shows the progress too. `setRange(0, 0)` makes it a marquee that keeps its text.
class CProgressCtrlEx : public QProgressBar {
  Q_OBJECT

 public:
  enum class TrayState { kNoProgress, kNormal, kPaused };

  explicit CProgressCtrlEx(QWidget* parent = nullptr);

  const QString& Caption() const { return caption_; }
  void SetCaption(const QString& caption);

  /// Moves the bar and the tray's progress; 0 clears the latter.
  void SetPos(int position);

  /// The range becomes 0 to `upper` and the position 0.
  void SetRange(int upper);

  /// Shows the paused state in the tray until the next `SetPos`.
  void SetPaused();

  /// Adds an entry to the tray icon's menu. The caller keeps the action, and its text, icon and state up to date.
  void AddTrayButton(QAction* action);

  TrayState StateInTray() const { return tray_state_; }

 protected:
  void paintEvent(QPaintEvent* event) override;
  void showEvent(QShowEvent* event) override;

 private:
  void ShowInTray(TrayState state);
  QIcon TrayPicture() const;

  QString caption_;
  TrayState tray_state_ = TrayState::kNoProgress;
  QMenu tray_menu_;
  QSystemTrayIcon tray_;
};

}  // namespace qelora::recording
