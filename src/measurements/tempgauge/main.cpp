#include "frame/application.h"
#include "measurements/tempgauge/main_dialog.h"

int main(int argc, char** argv) {
  return qelora::frame::RunInstrument<qelora::tempgauge::MainDialog>(argc, argv);
}
