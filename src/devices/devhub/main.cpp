#include <QDebug>
#include <QMessageBox>
#include <cstdlib>
#include <stdexcept>

#include "devices/devhub/main_dialog.h"
#include "frame/application.h"
#include "platform/single_instance.h"

int main(int argc, char** argv) {
  qelora::frame::Application application(argc, argv);
  if (!application.ClaimSingleInstance(qelora::platform::kWriterOrReaderInstance)) return 0;
  try {
    qelora::devhub::CDevhubDlg dialog;
    const int code = application.Run(dialog);
    const QString failure = dialog.Shutdown();
    if (!failure.isEmpty()) QMessageBox::critical(nullptr, dialog.windowTitle(), failure);
    return code;
  } catch (const std::runtime_error& error) {  // The server's block cannot be had.
    qCritical() << error.what();
    return EXIT_FAILURE;
  }
}
