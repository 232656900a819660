#include "frame/application.h"
#include "recording/sigsweep/main_dialog.h"

int main(int argc, char** argv) {
  qelora::frame::Application application(argc, argv);
  if (!application.ClaimSingleInstance("sigsweep")) return 0;
  qelora::sigsweep::CSigsweepDlg dialog;
  dialog.StartServer();
  return application.Run(dialog);
}
