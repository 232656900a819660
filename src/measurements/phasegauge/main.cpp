#include "frame/application.h"
#include "measurements/phasegauge/main_dialog.h"

int main(int argc, char** argv) {
  return qelora::frame::RunInstrument<qelora::phasegauge::MainDialog>(argc, argv);
}
