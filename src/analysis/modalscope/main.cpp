#include "analysis/modalscope/main_dialog.h"
#include "frame/application.h"

int main(int argc, char** argv) {
  return qelora::frame::RunInstrument<qelora::modalscope::MainDialog>(argc, argv);
}
