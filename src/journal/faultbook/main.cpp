#include "frame/application.h"
#include "journal/faultbook/journal_window.h"
#include "journal/faultbook/send_form.h"
#include "platform/single_instance.h"

int main(int argc, char** argv) {
  using namespace qelora;
  frame::Application application(argc, argv);
  // Not the application's own claim: it is the send form that answers a second start.
  const auto instance = platform::ClaimSingleInstance(faultbook::kInstanceName);
  if (!instance) return 0;
  faultbook::CFileReportDialog window;
  return application.Run(window);
}
