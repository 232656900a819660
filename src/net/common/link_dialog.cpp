#include "net/common/link_dialog.h"

#include <QCloseEvent>
#include <QCoreApplication>
#include <QTimer>

#include "net/common/texts.h"
#include "platform/files.h"
#include "platform/program.h"
#include "platform/save_failure.h"
#include "server/pathctl/suite_files.h"

namespace qelora::net {
namespace {

constexpr int kSettingsCode = 3;
/// A copy that is busy for longer still gets the message.
constexpr std::chrono::milliseconds kForwardTimeout{500};
constexpr QSize kSmallestWindow(200, 100);

}  // namespace

std::optional<QString> SwitchOf(const QString& argument) {
  if (!argument.startsWith('/') && !argument.startsWith('-')) return std::nullopt;
  return argument.mid(1).toLower();
}

StartOptions ParseStartOptions(const QStringList& arguments) {
  StartOptions options{.uses_settings_file = arguments != QStringList{"-z"}};
  for (const QString& argument : arguments) {
    options.hidden |= SwitchOf(argument) == "q";
    options.quit |= SwitchOf(argument) == "k";
  }
  return options;
}

void ForwardToRunningCopy(const LinkProgram& program, const StartOptions& options,
                          const std::vector<platform::Message>& messages) {
  const platform::WindowId window = platform::FindWindow(program.title);
  if (window == platform::kNoWindow) return;
  const auto send = [&](const platform::Message& message) { platform::SendMessage(window, message, kForwardTimeout); };
  if (options.quit) return send({WM_LINK_QUIT});
  send({options.hidden ? WM_LINK_HIDE : platform::RegisterWindowMessage(program.instance_name)});
  for (const platform::Message& message : messages) send(message);
}

LinkDialog::LinkDialog(const LinkProgram& program, const StartOptions& options)
    : settings_path_(options.uses_settings_file ? pathctl::ConfigPath(program.settings_file) : QString()) {
  setWindowTitle(program.title);
  setWindowFlags(Qt::Window);
  setMinimumSize(kSmallestWindow);
  link_ = new frame::PanelLink(this, std::bind_front(&LinkDialog::Dispatch, this));
  link_->AnswerActivation(program.instance_name);
}

QByteArray LinkDialog::ReadSettingsFile(qint64 most_bytes) const {
  return settings_path_.isEmpty() ? QByteArray() : platform::ReadWholeFile(settings_path_, most_bytes).value_or("");
}

QString LinkDialog::Leave(bool has_saved) {
  hide();
  link_->NotifyPanelWindow(this, frame::WindowState::kClosed);
  if (has_saved || settings_path_.isEmpty()) return {};
  const QString failure = platform::SaveFailure(settings_path_);
  JournalError(failure);
  return closed_by_user_ ? failure : QString();
}

void LinkDialog::CloseForUser() {
  closed_by_user_ = true;
  Quit();
}

void LinkDialog::Quit() {
  QTimer::singleShot(0, this, [] { QCoreApplication::exit(0); });
}

void LinkDialog::closeEvent(QCloseEvent* event) {
  event->accept();
}

std::int64_t LinkDialog::Dispatch(const platform::Message& message) {
  switch (message.id) {
    case WM_LINK_QUIT:
      Quit();
      return 1;
    case WM_LINK_HIDE:
      hide();
      return 0;
    case frame::WM_PANEL_GETSETTINGS: {
      const auto answer = link_->SendSettings(kSettingsCode, SettingsForPanel(static_cast<int>(message.wparam)));
      if (!answer) link_->ComplainOfMissingPanel();
      return answer.value_or(message.wparam);
    }
    case platform::WM_COPYDATA:
      TakeFromPanel(message.data);
      return 1;
    default:
      return OnMessage(message);
  }
}

bool HasOwnIdentity(const QByteArray& block) {
  return block.startsWith(platform::ProgramName().toUtf8() + '\0');
}

}  // namespace qelora::net
