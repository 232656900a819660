#include <QMessageBox>

#include "frame/application.h"
#include "net/netpublish/main_dialog.h"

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

}  // namespace

int main(int argc, char** argv) {
  const QStringList arguments(argv + 1, argv + argc);
  // This is how every server starts the program, and a dry run opens no port unasked.
  if (qEnvironmentVariableIsSet("QELORA_DRY_RUN") && arguments == QStringList{"/q"} &&
      platform::FindWindow(kProgram.title) == platform::kNoWindow) {
    return 0;
  }
  DoWithoutMissingDisplay();
  frame::Application application(argc, argv);
  const netpublish::CommandLine line = netpublish::ParseCommandLine(application.arguments().mid(1));

  std::optional<platform::NamedMutex> instance = platform::NamedMutex::TryLock(kProgram.instance_name);
  if (!instance) {
    net::ForwardToRunningCopy(kProgram, line.start,
                              {{netpublish::WM_SENDER_OPTION, netpublish::kCompressionOption, line.compresses},
                               {netpublish::WM_SENDER_OPTION, netpublish::kLogLevelOption, line.log_level}});
  }
  if (!instance || line.start.quit) return 0;

  std::optional<netpublish::CNetSenderDlg> dialog(std::in_place, line);
  const int code = application.Run(*dialog, {.starts_hidden = line.start.hidden, .closing_ends_program = false});
  const QString failure = dialog->Shutdown();
  dialog.reset();
  instance.reset();  // The next server may already be starting its own copy.
  if (!failure.isEmpty()) QMessageBox::critical(nullptr, kProgram.title, failure);
  return code;
}
