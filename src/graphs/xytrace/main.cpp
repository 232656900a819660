#include "frame/application.h"
#include "graphs/xytrace/main_dialog.h"

int main(int argc, char** argv) {
  return qelora::frame::RunInstrument<qelora::xytrace::MainDialog>(argc, argv);
}
