#include "devices/ethbroker/main_dialog.h"
#include "frame/application.h"
#include "platform/named_mutex.h"

int main(int argc, char** argv) {
  using namespace qelora;
  frame::Application application(argc, argv);
  // Not `ClaimSingleInstance`: the message with which that greets a running copy would end this program. The mutex is
  // held until the links are closed.
  const auto instance = platform::NamedMutex::TryLock(devices::kEthbrokerEvent);
  if (!instance) return 0;
  ethbroker::CEthbrokerDlg dialog;
  if (dialog.Start()) return application.Run(dialog, {.starts_hidden = true});
  qWarning("ethbroker: список устройств пуст");
  return 0;
}
