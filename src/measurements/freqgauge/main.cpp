#include "frame/application.h"
#include "measurements/freqgauge/main_dialog.h"

int main(int argc, char** argv) {
  return qelora::frame::RunInstrument<qelora::freqgauge::MainDialog>(argc, argv);
}
