#include "analysis/windows/floating_window.h"

#include <QBoxLayout>
#include <QKeyEvent>
#include <QLabel>
#include <QPushButton>

#include "analysis/windows/placement.h"
#include "frame/dialog_qel.h"

namespace qelora::analysis {
namespace {

constexpr QSize kFirstSize{680, 420};
constexpr int kGap = 3;

}  // namespace

FloatingWindow::FloatingWindow(frame::CDialog_QEL& host)
    : host_(host), row_(new QHBoxLayout(this)), column_(new QVBoxLayout) {
  setAttribute(Qt::WA_QuitOnClose, false);
  setWindowIcon(host.windowIcon());
  row_->setContentsMargins(0, kGap, kGap, kGap);
  row_->setSpacing(kGap);
  row_->addLayout(column_);
  column_->addStretch();
  resize(kFirstSize);
}

void FloatingWindow::Open() {
  if (std::exchange(open_, true)) return;
  OnOpening();
  SetRunning(true);
  if (!std::exchange(placed_, true)) PlaceBeside(*this, host_);
  if (ShowsWhenHosted() || !host_.IsHosted()) show();
  host_.panel().NotifyPanelWindow(this, frame::WindowState::kOpened);
  OnOpened();
}

void FloatingWindow::Close() {
  if (!std::exchange(open_, false)) return;
  hide();
  host_.panel().NotifyPanelWindow(this, frame::WindowState::kClosed);
  OnClosed();
  emit Closed();
}

void FloatingWindow::SetView(QWidget* view) {
  view->setObjectName("view");
  row_->insertWidget(0, view, 1);
}

void FloatingWindow::AddControl(QWidget* control, int stretch) {
  column_->insertWidget(column_->count() - 1, control, stretch);
}

void FloatingWindow::AddLabel(const QString& text) {
  auto* label = new QLabel(text);
  label->setAlignment(Qt::AlignCenter);
  AddControl(label);
}

QPushButton* FloatingWindow::AddButton(const QString& name, const QString& text, std::function<void()> action) {
  auto* button = new QPushButton(text);
  button->setObjectName(name);
  connect(button, &QPushButton::clicked, this, std::move(action));
  AddControl(button);
  return button;
}

QPushButton* FloatingWindow::AddExitButton() {
  QPushButton* button = AddButton("exit", "Выход", [this] { Close(); });
  button->setToolTip("Закрыть окно");
  return button;
}

void FloatingWindow::AddStartAndStop() {
  QPushButton* start = AddButton("start", "Старт", [this] {
    OnStart();
    SetRunning(true);
  });
  start->setToolTip("Начало накопления");
  stop_ = AddButton("stop", "Стоп", [this] { SetRunning(false); });
  stop_->setToolTip("Окончание накопления");
  stop_->setCheckable(true);
}

void FloatingWindow::SaveAs(const frame::ResultDialog& dialog, const std::function<bool(const QString& path)>& write) {
  const std::optional<QString> path = frame::AskResultPath(this, dialog);
  if (path && !write(*path)) host_.ShowSaveError(*path);
}

void FloatingWindow::closeEvent(QCloseEvent* /*event*/) {
  Close();
}

void FloatingWindow::keyPressEvent(QKeyEvent* event) {
  if (event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter) return OnEnter();
  QWidget::keyPressEvent(event);
}

void FloatingWindow::SetRunning(bool running) {
  running_ = running;
  if (stop_) stop_->setChecked(!running);
}

}  // namespace qelora::analysis
