#include "frame/application.h"
#include "measurements/psucontrol/main_dialog.h"

int main(int argc, char** argv) {
  return qelora::frame::RunInstrument<qelora::psucontrol::MainDialog>(argc, argv);
}
