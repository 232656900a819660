#include <QMessageBox>

#include "frame/application.h"
#include "net/netpublish/main_dialog.h"
#include "platform/program.h"
#include "server/shared/clients.h"

namespace {

using namespace qelora;
using netpublish::kProgram;

/// A server that was started without a desktop still serves its channels.
void DoWithoutMissingDisplay() {
  for (const char* variable : {"DISPLAY", "WAYLAND_DISPLAY", "QT_QPA_PLATFORM"}) {
    if (!qEnvironmentVariableIsEmpty(variable)) return;
  }
  qputenv("QT_QPA_PLATFORM", "offscreen");
}

/// In this order: a client stops being the starter only when its server is there.
bool HasNextServer() {
  const auto state = server::SharedState::Open();
  return state && (platform::IsWindow(state->ledger().starting_client) || platform::IsWindow(state->info().ServerWnd));
}

}  // namespace

int main(int argc, char** argv) {
  const QStringList arguments(argv + 1, argv + argc);
  // This is how every server starts the program, and a dry run opens no port unasked.
  const bool only_hides = qEnvironmentVariableIsSet("QELORA_DRY_RUN") && arguments == QStringList{"/q"};
  if (only_hides && platform::FindWindow(kProgram.title) == platform::kNoWindow) return 0;
  DoWithoutMissingDisplay();
  frame::Application application(argc, argv);
  const netpublish::CommandLine line = netpublish::ParseCommandLine(application.arguments().mid(1));

  std::optional<platform::NamedMutex> instance;
  if (!only_hides) instance = platform::NamedMutex::TryLock(kProgram.instance_name);
  if (!instance) {
    net::ForwardToRunningCopy(kProgram, line.start,
                              {{netpublish::WM_SENDER_OPTION, netpublish::kCompressionOption, line.compresses},
                               {netpublish::WM_SENDER_OPTION, netpublish::kLogLevelOption, line.log_level}});
  }
  if (!instance || line.start.quit) return 0;

  std::optional<netpublish::CNetSenderDlg> dialog(std::in_place, line);
  const int code = application.Run(*dialog, {.starts_hidden = line.start.hidden, .closing_ends_program = false});
  const QString failure = dialog->Shutdown();
  const bool has_lost_server = dialog->HasLostServer();
  dialog.reset();
  instance.reset();
  // The copy that the next server has started may have found this one still here, and ended.
  if (has_lost_server && HasNextServer()) platform::StartDetached(platform::ProgramPath(), {"/q"});
  if (!failure.isEmpty()) QMessageBox::critical(nullptr, kProgram.title, failure);
  return code;
}
