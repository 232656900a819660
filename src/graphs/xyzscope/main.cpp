#include "frame/application.h"
#include "graphs/xyzscope/main_dialog.h"

int main(int argc, char** argv) {
  return qelora::frame::RunInstrument<qelora::xyzscope::MainDialog>(argc, argv);
}
