#include "viewer/recbrowse/view/progress_dialog.h"

#include <QGridLayout>
#include <QMetaMethod>
#include <QScopeGuard>
#include <atomic>
#include <future>
#include <utility>

#include "frame/controls.h"

namespace qelora::recbrowse {

CProgressDlg::CProgressDlg(QWidget* parent) : QDialog(parent, Qt::Dialog | Qt::FramelessWindowHint) {
  constexpr int kWidthInLetters = 64;
  auto* border = new QFrame;
  border->setFrameStyle(QFrame::Panel | QFrame::Raised);
  auto* layout = new QGridLayout(border);
  layout->addWidget(frame::Named(bar_, "progress"), 0, 0, 1, 2);
  layout->addWidget(frame::Named(text_, "operation"), 1, 0);
  layout->addWidget(frame::Named(cancel_, "cancel"), 1, 1, Qt::AlignRight);
  auto* outer = new QVBoxLayout(this);
  outer->setContentsMargins({});
  outer->setSizeConstraint(QLayout::SetFixedSize);
  outer->addWidget(border);
  bar_->setMinimumWidth(kWidthInLetters * fontMetrics().averageCharWidth());
  text_->hide();
  cancel_->hide();
  ShowBusy();
  connect(cancel_, &QPushButton::clicked, this, &CProgressDlg::reject);
  watchdog_.setSingleShot(true);
  watchdog_.callOnTimeout(this, &CProgressDlg::ShowBusy);
}

void CProgressDlg::SetPosition(int percent) {
  bar_->setMaximum(100);
  bar_->setValue(percent);
  watchdog_.start(std::chrono::seconds(2));
}

void CProgressDlg::SetText(const QString& text) {
  text_->setText(text);
  text_->show();
  cancel_->show();
}

void CProgressDlg::reject() {
  if (!isSignalConnected(QMetaMethod::fromSignal(&CProgressDlg::Cancelled))) return;  // The job cannot be cancelled.
  if (std::exchange(cancelled_, true)) return;
  SetText("Отмена операции");
  cancel_->setEnabled(false);
  ShowBusy();
  emit Cancelled();
}

namespace {

void RunUnder(CProgressDlg& dialog, const std::function<void(const Progress&)>& job) {
  constexpr std::chrono::milliseconds kQuick(300);
  std::future<void> done = std::async(std::launch::async, [&] {
    const auto close = qScopeGuard([&] { QMetaObject::invokeMethod(&dialog, &QDialog::accept, Qt::QueuedConnection); });
    job([&dialog, told = -1](int percent) mutable {
      if (std::exchange(told, percent) == percent) return;
      QMetaObject::invokeMethod(
          &dialog, [&dialog, percent] { dialog.SetPosition(percent); }, Qt::QueuedConnection);
    });
  });
  if (done.wait_for(kQuick) != std::future_status::ready) dialog.exec();
  done.get();
}

}  // namespace

void RunWithProgress(QWidget* parent, const std::function<void(const Progress&)>& job) {
  CProgressDlg dialog(parent);
  RunUnder(dialog, job);
}

void RunCancellable(QWidget* parent, const QString& text, const std::function<void(const KeepsOn&)>& job) {
  CProgressDlg dialog(parent);
  dialog.SetText(text);
  std::atomic<bool> cancelled = false;
  QObject::connect(&dialog, &CProgressDlg::Cancelled, [&] { cancelled = true; });
  RunUnder(dialog, [&](const Progress& progress) {
    job([&](int percent) {
      progress(percent);
      return !cancelled;
    });
  });
}

}  // namespace qelora::recbrowse
