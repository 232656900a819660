#include "frame/application.h"
#include "platform/single_instance.h"
#include "recording/writer/main_dialog.h"

int main(int argc, char** argv) {
  return qelora::frame::RunInstrument<qelora::writer::CWriterDlg>(argc, argv,
                                                                  qelora::platform::kWriterOrReaderInstance);
}
