#include "frame/application.h"
#include "graphs/stripchart/main_dialog.h"

int main(int argc, char** argv) {
  return qelora::frame::RunInstrument<qelora::stripchart::MainDialog>(argc, argv);
}
