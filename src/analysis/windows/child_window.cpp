#include "analysis/windows/child_window.h"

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

ChildWindow::ChildWindow(WindowContext& context)
    : context_(context), row_(new QHBoxLayout(this)), column_(new QVBoxLayout) {
  setAttribute(Qt::WA_QuitOnClose, false);
  setWindowIcon(context.host.windowIcon());
  row_->setContentsMargins(0, kGap, kGap, kGap);
  row_->setSpacing(kGap);
  row_->addLayout(column_);
  column_->addStretch();
  resize(kFirstSize);
}

void ChildWindow::Open() {
  if (std::exchange(open_, true)) return;
  Reset();
  Retitle();
  SetRunning(true);
  if (!std::exchange(placed_, true)) PlaceBeside(*this, context_.host);
  if (ShowsWhenHosted() || !context_.host.IsHosted()) show();
  context_.host.panel().NotifyPanelWindow(this, frame::WindowState::kOpened);
  OnOpened();
}

void ChildWindow::Close() {
  if (!std::exchange(open_, false)) return;
  hide();
  context_.host.panel().NotifyPanelWindow(this, frame::WindowState::kClosed);
  OnClosed();
  emit Closed();
}

QString ChildWindow::Caption(const QString& subject) const {
  const QString pattern = context_.analyser == Analyser::kCrossspec ? "%1 - %2-%3" : "%1 - %2 - %3";
  return pattern.arg(info().title, subject, info().channel);
}

void ChildWindow::SetView(QWidget* view) {
  view->setObjectName("view");
  row_->insertWidget(0, view, 1);
}

void ChildWindow::AddControl(QWidget* control, int stretch) {
  column_->insertWidget(column_->count() - 1, control, stretch);
}

void ChildWindow::AddLabel(const QString& text) {
  auto* label = new QLabel(text);
  label->setAlignment(Qt::AlignCenter);
  AddControl(label);
}

QPushButton* ChildWindow::AddButton(const QString& name, const QString& text, std::function<void()> action) {
  auto* button = new QPushButton(text);
  button->setObjectName(name);
  connect(button, &QPushButton::clicked, this, std::move(action));
  AddControl(button);
  return button;
}

QPushButton* ChildWindow::AddExitButton() {
  QPushButton* button = AddButton("exit", "Выход", [this] { Close(); });
  button->setToolTip("Закрыть окно");
  return button;
}

void ChildWindow::AddStartAndStop() {
  QPushButton* start = AddButton("start", "Старт", [this] {
    OnStart();
    SetRunning(true);
  });
  start->setToolTip("Начало накопления");
  stop_ = AddButton("stop", "Стоп", [this] { SetRunning(false); });
  stop_->setToolTip("Окончание накопления");
  stop_->setCheckable(true);
}

void ChildWindow::SaveAs(const frame::ResultDialog& dialog, const std::function<bool(const QString& path)>& write) {
  const std::optional<QString> path = frame::AskResultPath(this, dialog);
  if (path && !write(*path)) context_.host.ShowSaveError(*path);
}

void ChildWindow::closeEvent(QCloseEvent* /*event*/) {
  Close();
}

void ChildWindow::keyPressEvent(QKeyEvent* event) {
  if (event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter) return OnEnter();
  QWidget::keyPressEvent(event);
}

void ChildWindow::SetRunning(bool running) {
  running_ = running;
  if (stop_) stop_->setChecked(!running);
}

}  // namespace qelora::analysis
