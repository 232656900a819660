#include "frame/application.h"
#include "measurements/selgauge/main_dialog.h"

int main(int argc, char** argv) {
  return qelora::frame::RunInstrument<qelora::selgauge::MainDialog>(argc, argv);
}
