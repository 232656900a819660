#include "analysis/octavespec/main_dialog.h"
#include "frame/application.h"

int main(int argc, char** argv) {
  return qelora::frame::RunInstrument<qelora::octavespec::MainDialog>(argc, argv);
}
