#include "frame/application.h"
#include "measurements/rpmgauge/main_dialog.h"

int main(int argc, char** argv) {
  return qelora::frame::RunInstrument<qelora::rpmgauge::MainDialog>(argc, argv);
}
