#include "frame/application.h"
#include "measurements/scalereader/main_dialog.h"

int main(int argc, char** argv) {
  return qelora::frame::RunInstrument<qelora::scalereader::MainDialog>(argc, argv);
}
