// The sample meter in the shell of the older family, and as a program that runs only once. It answers a unit
// command with whether its window is visible.

#include "frame/application.h"
#include "samplemeter/main_dialog.h"

namespace {

using namespace qelora;

constexpr frame::ProgramInfo kOlderProgram{
    .name = "samplemeter_older",
    .title = "Вольтметр СКЗ",
    .family = frame::Family::kOlder,
    .settings = {.file_pattern = "older%d.cfg",
                 .file_check = frame::IdentityCheck::kIgnoreCase,
                 .panel_check = frame::IdentityCheck::kExact,
                 .copy_data_code = 1},
    .server = {.virtual_channels = 1},
    .panel_switch = "-z",
};

struct OlderDialog : samplemeter::MainDialog {
  OlderDialog() : MainDialog(kOlderProgram) {}

  void OnUnitEvent(const unit::UnitCommand& command) override { unit().SendResult(isVisible(), command.code); }
};

}  // namespace

int main(int argc, char** argv) {
  return frame::RunInstrument<OlderDialog>(argc, argv, "SAMPLEMETER_OLDER");
}
