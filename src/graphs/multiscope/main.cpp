#include "frame/application.h"
#include "graphs/multiscope/main_dialog.h"

int main(int argc, char** argv) {
  return qelora::frame::RunInstrument<qelora::multiscope::MainDialog>(argc, argv);
}
