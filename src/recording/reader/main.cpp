#include "frame/application.h"
#include "platform/single_instance.h"
#include "recording/reader/main_dialog.h"

int main(int argc, char** argv) {
  qelora::frame::Application application(argc, argv);
  // Not claimed through the application: the player holds the name, but does not answer its message.
  const auto instance = qelora::platform::ClaimSingleInstance(qelora::platform::kWriterOrReaderInstance);
  if (!instance) return 0;
  return application.RunNew([] { return std::make_unique<qelora::reader::CReaderDlg>(); });
}
