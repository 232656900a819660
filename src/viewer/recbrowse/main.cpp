#include <QDebug>
#include <QTimer>

#include "frame/application.h"
#include "viewer/recbrowse/shell/command_line.h"
#include "viewer/recbrowse/shell/main_frame.h"

int main(int argc, char** argv) {
  using namespace qelora::recbrowse;
  qelora::frame::Application application(argc, argv);
  const CommandLine command = ParseCommandLine(QCoreApplication::arguments().mid(1));
  if (command.action == CommandLine::Action::kNothing) return 0;
  if (command.action == CommandLine::Action::kPrint) {
    const QString failure = PrintFile(command.files.front(), command.printer);
    if (!failure.isEmpty()) qCritical().noquote() << failure;
    return failure.isEmpty() ? EXIT_SUCCESS : EXIT_FAILURE;
  }
  CMainFrame window;
  QTimer::singleShot(0, &window, [&] {
    if (command.files.isEmpty()) window.NewDocument();
    for (const QString& file : command.files) window.OpenDocument(file);
  });
  return application.Run(window);
}
