#include "frame/application.h"
#include "measurements/Listener/main_dialog.h"
#include "platform/sound/sound.h"

int main(int argc, char** argv) {
  qelora::frame::Application application(argc, argv);
  if (!application.ClaimSingleInstance("QEL_Listener")) return 0;
  return application.RunNew(
      [] { return std::make_unique<qelora::listener::MainDialog>(qelora::platform::SoundOutputName()); });
}
