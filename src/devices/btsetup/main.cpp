#include "devices/btsetup/main_dialog.h"

int main(int argc, char** argv) {
  using namespace qelora;
  return devices::RunWizard<btsetup::CBtsetupDlg>(argc, argv, "QxBtsetupEvent");
}
