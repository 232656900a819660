#include "frame/application.h"
#include "samplemeter/main_dialog.h"

int main(int argc, char** argv) {
  return qelora::frame::RunInstrument<qelora::samplemeter::MainDialog>(argc, argv);
}
