#include <QDebug>
#include <cstdlib>
#include <stdexcept>

#include "frame/application.h"
#include "sync/clockview/main_dialog.h"

int main(int argc, char** argv) {
  qelora::frame::Application application(argc, argv);
  if (!application.ClaimSingleInstance("ClockviewRunning")) return 0;
  try {
    qelora::clockview::CClockview_Dlg dialog;
    return application.Run(dialog);
  } catch (const std::runtime_error& error) {  // The server's block cannot be had.
    qCritical() << error.what();
    return EXIT_FAILURE;
  }
}
