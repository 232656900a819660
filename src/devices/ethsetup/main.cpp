#include "devices/ethsetup/main_dialog.h"

int main(int argc, char** argv) {
  using namespace qelora;
  return devices::RunWizard<ethsetup::CEthsetupDlg>(argc, argv, devices::kEthsetupEvent);
}
