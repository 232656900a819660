#include "frame/application.h"
#include "generators/shakerprofile/main_dialog.h"

int main(int argc, char** argv) {
  qelora::frame::Application application(argc, argv);
  qelora::shakerprofile::CShakerprofileDlg dialog;
  return application.Run(dialog);
}
