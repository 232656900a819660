#include "frame/application.h"
#include "measurements/straingauge/main_dialog.h"

int main(int argc, char** argv) {
  return qelora::frame::RunInstrument<qelora::straingauge::MainDialog>(argc, argv);
}
