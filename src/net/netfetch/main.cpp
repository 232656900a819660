#include <QMessageBox>

#include "frame/application.h"
#include "net/netfetch/main_dialog.h"

int main(int argc, char** argv) {
  using namespace qelora;
  using netfetch::kProgram;
  frame::Application application(argc, argv);
  const netfetch::CommandLine line = netfetch::ParseCommandLine(application.arguments().mid(1));

  std::optional<platform::NamedMutex> instance = platform::NamedMutex::TryLock(kProgram.instance_name);
  if (!instance) {
    std::vector<platform::Message> messages;
    for (const netfetch::Address address : line.connect)
      messages.push_back({netfetch::WM_RECEIVER_ADDRESS, address, 0});
    for (const netfetch::Address address : line.disconnect)
      messages.push_back({netfetch::WM_RECEIVER_ADDRESS, address, 1});
    net::ForwardToRunningCopy(kProgram, line.start, messages);
  }
  if (!instance || line.start.quit) return 0;

  std::optional<netfetch::CNetClientDlg> dialog(std::in_place, line);
  const int code = application.Run(*dialog, {.starts_hidden = line.start.hidden});
  const QString failure = dialog->CloseReceiver();
  dialog.reset();
  instance.reset();  // The message must keep nobody from starting it again.
  if (!failure.isEmpty()) QMessageBox::critical(nullptr, kProgram.title, failure);
  return code;
}
