#include "frame/application.h"
#include "measurements/vibgauge/main_dialog.h"

int main(int argc, char** argv) {
  return qelora::frame::RunInstrument<qelora::vibgauge::MainDialog>(argc, argv);
}
