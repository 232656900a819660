#include "frame/application.h"
#include "measurements/dcgauge/main_dialog.h"

int main(int argc, char** argv) {
  return qelora::frame::RunInstrument<qelora::dcgauge::MainDialog>(argc, argv);
}
