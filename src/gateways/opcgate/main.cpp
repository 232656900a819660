#include "frame/application.h"
#include "gateways/opcgate/main_dialog.h"

int main(int argc, char** argv) {
  qelora::frame::Application application(argc, argv);
  qelora::opcgate::COpcgateDlg window;
  return application.Run(window);
}
