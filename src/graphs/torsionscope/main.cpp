#include "frame/application.h"
#include "graphs/torsionscope/main_dialog.h"

int main(int argc, char** argv) {
  return qelora::frame::RunInstrument<qelora::torsionscope::MainDialog>(argc, argv);
}
