#include "frame/application.h"
#include "measurements/psucontrol/guardian.h"
#include "measurements/psucontrol/main_dialog.h"

int main(int argc, char** argv) {
  using namespace qelora;
  if (const std::optional<int> code = psucontrol::Guardian::RunIfAsked(argc, argv)) return *code;
  return frame::RunInstrument<psucontrol::MainDialog>(argc, argv);
}
