#include "frame/application.h"
#include "measurements/Encoder/main_dialog.h"

int main(int argc, char** argv) {
  return qelora::frame::RunInstrument<qelora::encoder::MainDialog>(argc, argv);
}
