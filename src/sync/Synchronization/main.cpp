#include "frame/application.h"
#include "sync/Synchronization/main_dialog.h"

int main(int argc, char** argv) {
  return qelora::frame::RunInstrument<qelora::synchronization::CSynchronizationDlg>(argc, argv, "QelPanel_GPS");
}
