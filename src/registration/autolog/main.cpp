#include <QDebug>
#include <cstdlib>
#include <stdexcept>

#include "frame/application.h"
#include "platform/single_instance.h"
#include "registration/autolog/windows/main_dialog.h"

int main(int argc, char** argv) {
  qelora::frame::Application application(argc, argv);
  if (!application.ClaimSingleInstance(qelora::platform::kWriterOrReaderInstance)) return 0;
  try {
    qelora::autolog::CAutologDlg dialog;
    return application.Run(dialog);
  } catch (const std::runtime_error& error) {  // The server's block cannot be had.
    qCritical() << error.what();
    return EXIT_FAILURE;
  }
}
