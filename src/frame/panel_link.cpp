#include "frame/panel_link.h"

#include "frame/message_box.h"

namespace qelora::frame {
namespace {

using platform::kNoWindow;

constexpr std::chrono::milliseconds kAlivePeriod{1000};

}  // namespace

PanelLink::PanelLink(QWidget* main_widget, platform::Window::Handler other_messages)
    : QObject(main_widget),
      main_widget_(main_widget),
      other_messages_(std::move(other_messages)),
      window_(main_widget->windowTitle(), std::bind_front(&PanelLink::OnMessage, this)) {
  connect(main_widget, &QWidget::windowTitleChanged, &window_, &platform::Window::SetTitle);
  // Started anew at each notice, so that a late one is never followed by an early one.
  alive_.setSingleShot(true);
  alive_.setTimerType(Qt::PreciseTimer);
  alive_.setInterval(kAlivePeriod);
  connect(&alive_, &QTimer::timeout, this, [this] {
    platform::PostMessage(panel_, {WM_PANEL_ALIVE, OwnWindow(), -1});
    alive_.start();
  });
}

void PanelLink::AnswerActivation(const QString& instance_name) {
  activation_message_ = platform::RegisterWindowMessage(instance_name);
}

void PanelLink::AdoptPanel(platform::WindowId window) {
  if (panel_ == kNoWindow) panel_ = window;
}

std::optional<std::int64_t> PanelLink::SendSettings(int copy_data_code, const QByteArray& block) const {
  if (panel_ == kNoWindow) return std::nullopt;
  return platform::SendMessage(panel_, platform::CopyData(OwnWindow(), copy_data_code, block)).value_or(0);
}

void PanelLink::ComplainOfMissingPanel() const {
  NewMessageBox(QMessageBox::Critical, main_widget_, "Can't send WM_COPYDATA")->show();
}

void PanelLink::NotifyPanelWindow(QWidget* widget, WindowState state) const {
  if (panel_ == kNoWindow) return;
  platform::PostMessage(panel_, {WM_PANEL_WINDOW, WindowOf(widget), static_cast<int>(state)});
}

void PanelLink::NotifyProgramClosed() const {
  platform::PostMessage(panel_, {WM_PANEL_PROGRAM_CLOSED, OwnWindow()});
}

void PanelLink::NotifyProblem(std::uint32_t message) const {
  platform::PostMessage(panel_ != kNoWindow ? panel_ : platform::FindWindow(kPanelTitle), {message, OwnWindow()});
}

std::int64_t PanelLink::OnMessage(const platform::Message& message) {
  if (message.id == activation_message_) {
    BringForward();
    return message.id;
  }
  switch (message.id) {
    case platform::WM_CLOSE:
      main_widget_->close();
      return 0;
    case WM_PANEL_ATTACH:
      panel_ = static_cast<platform::WindowId>(message.wparam);
      return 1;
    case WM_PANEL_WATCH:
      message.lparam == 1 ? alive_.start() : alive_.stop();
      return 0;
    default:
      return other_messages_ ? other_messages_(message) : 0;
  }
}

platform::WindowId PanelLink::WindowOf(QWidget* widget) const {
  if (widget == main_widget_) return OwnWindow();
  auto* window = widget->findChild<platform::Window*>({}, Qt::FindDirectChildrenOnly);
  if (!window) {
    window = new platform::Window(widget->windowTitle(), {}, OwnWindow());
    window->setParent(widget);
  }
  return window->Id();
}

void PanelLink::BringForward() const {
  main_widget_->setWindowState(main_widget_->windowState() & ~Qt::WindowMinimized);
  main_widget_->show();
  main_widget_->raise();
  main_widget_->activateWindow();
}

}  // namespace qelora::frame
