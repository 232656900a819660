#pragma once

#include <QDialog>
#include <QLabel>
#include <QProgressBar>
#include <QPushButton>
#include <QTimer>
#include <functional>

#include "viewer/recbrowse/data/file_kinds.h"

namespace qelora::recbrowse {

/// A modal bar. The user cannot close it: whoever does the work ends it with `accept`.
class CProgressDlg : public QDialog {
  Q_OBJECT

 public:
  explicit CProgressDlg(QWidget* parent);

  /// Two seconds without another make the bar a busy one, as it is at first.
  void SetPosition(int percent);
  /// Also shows the button that cancels.
  void SetText(const QString& text);

  /// The button, Escape or the window's close box: tells the work once, and stays open.
  void reject() override;

 signals:
  void Cancelled();

 private:
  void ShowBusy() { bar_->setMaximum(0); }

  QProgressBar* bar_ = new QProgressBar;
  QLabel* text_ = new QLabel;
  QPushButton* cancel_ = new QPushButton("Отмена");
  QTimer watchdog_;
  bool cancelled_ = false;
};

/// Does the job on a thread of its own, under a progress dialog unless it is quick.
void RunWithProgress(QWidget* parent, const std::function<void(const Progress&)>& job);

/// The same with a text and a button that cancels: `keeps_on` then returns false, and the job is to end.
void RunCancellable(QWidget* parent, const QString& text, const std::function<void(const KeepsOn& keeps_on)>& job);

}  // namespace qelora::recbrowse
