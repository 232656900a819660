#include "frame/application.h"

#include <QFileInfo>
#include <QGroupBox>
#include <QKeyEvent>
#include <QLibraryInfo>
#include <QMessageBox>
#include <QPushButton>
#include <QScreen>
#include <QTimer>
#include <algorithm>
#include <cstdlib>
#include <stdexcept>

#include "frame/dialog_qel.h"
#include "frame/help_window.h"
#include "frame/message_box.h"
#include "platform/single_instance.h"
#include "server/pathctl/pathctl.h"

namespace qelora::frame {
namespace {

/// The instruments' own colours are made for a light window, whatever the desktop's theme.
constexpr QColor kWindowColor(0xF0, 0xF0, 0xF0);
constexpr int kDarkestLightTheme = 128;  ///< In lightness.

/// Built into each program by `qelora_add_program`.
constexpr char kProgramIcon[] = ":/icon.svg";

QtMessageHandler outer_message_handler = nullptr;

/// After this message Qt ends the program by `exit`, which destroys what the other threads still use. It ends as if it
/// were killed instead, which does no harm.
void EndWithoutDisplay(QtMsgType type, const QMessageLogContext& context, const QString& text) {
  outer_message_handler(type, context, text);
  if (text.startsWith("The X11 connection broke")) std::_Exit(EXIT_FAILURE);
}

/// Qt centres a new dialog before the desktop has given it a frame, so on a small screen its title bar or its sides
/// would lie beyond the edge. One that has been given a place keeps it.
void FitToScreen(QDialog& dialog) {
  constexpr int kTitleBarHeight = 30;
  if (!dialog.isWindow() || dialog.testAttribute(Qt::WA_Moved)) return;
  const QRect room = dialog.screen()->availableGeometry().adjusted(0, kTitleBarHeight, 0, 0);
  const QRect centred = dialog.geometry();
  const QRect fitted({std::max(centred.left(), room.left()), std::max(centred.top(), room.top())},
                     centred.size().boundedTo(room.size()));
  if (fitted != centred) dialog.setGeometry(fitted);
}

/// Under GNOME, XFCE and MATE, Enter would press any button that has the focus, which the user may never have given it,
/// and go no further than a group of controls.
bool LeavesEnterToWindow(const QObject* watched, const QKeyEvent& event) {
  if (event.key() != Qt::Key_Return && event.key() != Qt::Key_Enter) return false;
  const auto* push_button = qobject_cast<const QPushButton*>(watched);
  if (push_button && (push_button->autoDefault() || push_button->isDefault())) return false;
  return qobject_cast<const QAbstractButton*>(watched) || qobject_cast<const QGroupBox*>(watched);
}

void ReportFailedStart(const QString& reason) {
  using logviewctl::CLogviewctlCtrl;
  const QString text = CLogviewctlCtrl::LocalString(logviewctl::SERVER_CONNECTION_ERROR) + " (" + reason + ')';
  CLogviewctlCtrl::AddMessage(logviewctl::EventType::kError, kServiceEventId, text);
  qCritical().noquote() << text;
}

}  // namespace

Application::Application(int& argc, char** argv) : QApplication(argc, argv) {
  if (!outer_message_handler) outer_message_handler = qInstallMessageHandler(EndWithoutDisplay);
  if (translator_.load("qtbase_ru", QLibraryInfo::path(QLibraryInfo::TranslationsPath))) {
    installTranslator(&translator_);
  }
  // The desktop's own file dialogs take no further controls, complete no name and stay modal.
  setAttribute(Qt::AA_DontUseNativeDialogs);
  setStyle("Fusion");
  // Also a light palette must be set, or it would follow a desktop that turns dark later.
  const QPalette colors = style()->standardPalette();
  const bool is_dark = colors.window().color().lightness() < kDarkestLightTheme;
  setPalette(is_dark ? QPalette(kWindowColor, kWindowColor) : colors);
  setWindowIcon(QIcon(kProgramIcon));
  setDesktopFileName("qelora-" + applicationName());
  // A hidden program must outlive its message boxes, and a closed one must not wait for its child windows.
  setQuitOnLastWindowClosed(false);
  installEventFilter(this);
  installEventFilter(&plain_texts_);
  installEventFilter(&wheel_guard_);
  installEventFilter(&entry_guard_);
  installEventFilter(&emergency_key_guard_);
  connect(&close_request_, &platform::CloseRequest::Requested, this, &Application::CloseMainWidget);
}

bool Application::ClaimSingleInstance(const QString& name) {
  instance_name_ = name;
  instance_mutex_ = platform::ClaimSingleInstance(name);
  return instance_mutex_.has_value();
}

int Application::Run(QWidget& main_widget, const WindowRules& rules) {
  if (close_requested_) return 0;
  auto* link = main_widget.findChild<PanelLink*>({}, Qt::FindDirectChildrenOnly);
  if (!link) link = new PanelLink(&main_widget);
  if (instance_mutex_) link->AnswerActivation(instance_name_);
  if (const auto* dialog = qobject_cast<QDialog*>(&main_widget); dialog && rules.closing_ends_program) {
    connect(dialog, &QDialog::finished, this, [] { exit(0); });
  }

  main_widget_ = &main_widget;
  closing_ends_program_ = rules.closing_ends_program;
  if (!rules.starts_hidden) main_widget.show();
  const int code = exec();
  delete help_;
  main_widget_ = nullptr;
  return code;
}

int Application::RunNew(const std::function<std::unique_ptr<CDialog_QEL>()>& make_dialog) {
  std::unique_ptr<CDialog_QEL> dialog;
  try {
    dialog = make_dialog();
  } catch (const std::runtime_error& error) {
    ReportFailedStart(error.what());
    return EXIT_FAILURE;
  }
  const int code = Run(*dialog);
  const QString failures = dialog->ClosingFailures();
  dialog.reset();
  if (!failures.isEmpty()) QMessageBox::critical(nullptr, applicationName(), failures);
  return code;
}

int Application::Run(CDialog_QEL& dialog) {
  connect(this, &Application::HelpFailed, &dialog, [&dialog] {
    dialog.ReportMessage(logviewctl::CLogviewctlCtrl::LocalString(logviewctl::HELP_FILE_CALLING_ERROR),
                         logviewctl::EventType::kWarning, kFileEventId);
  });
  dialog.FinishInit();
  const int code = dialog.IsClosing() ? 0 : Run(static_cast<QWidget&>(dialog));
  dialog.Shutdown();
  return code;
}

bool Application::eventFilter(QObject* watched, QEvent* event) {
  if (event->type() == QEvent::KeyPress && static_cast<QKeyEvent*>(event)->key() == Qt::Key_F1) {
    if (!static_cast<QKeyEvent*>(event)->isAutoRepeat()) OpenHelp();
    return true;
  }
  if (event->type() == QEvent::KeyPress && LeavesEnterToWindow(watched, *static_cast<QKeyEvent*>(event))) {
    event->ignore();
    return true;
  }
  if (event->type() == QEvent::ShowToParent) {
    if (auto* dialog = qobject_cast<QDialog*>(watched)) FitToScreen(*dialog);
  }
  if (event->type() == QEvent::Close && watched == main_widget_ && closing_ends_program_) {
    // The widget may yet refuse.
    QTimer::singleShot(0, main_widget_, [widget = main_widget_] {
      if (!widget->isVisible()) exit(0);
    });
  }
  return QApplication::eventFilter(watched, event);
}

void Application::CloseMainWidget() {
  close_requested_ = true;
  if (main_widget_) main_widget_->close();
  // This also ends the event loops of open dialogs.
  exit(0);
}

void Application::OpenHelp() {
  const QString page = pathctl::CPathctlCtrl::Pathctl(pathctl::kDirHelp) + applicationName() + ".md";
  if (QFileInfo::exists(page)) {
    // A modal dialog lets the user into no window but its own children.
    if (!help_ || help_->parentWidget() != activeModalWidget()) help_ = new HelpWindow(activeModalWidget());
    if (!help_->Open(page)) {
      delete help_;
      emit HelpFailed();
      return;
    }
    help_->show();
    help_->raise();
    help_->activateWindow();
  } else if (QWidget* window = activeWindow()) {
    NewMessageBox(QMessageBox::NoIcon, window, QFileInfo(page).fileName() + " : file not found!")->open();
  }
}

}  // namespace qelora::frame
