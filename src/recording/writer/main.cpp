#include "frame/application.h"
#include "recording/writer/main_dialog.h"

int main(int argc, char** argv) {
  return qelora::frame::RunInstrument<qelora::writer::CWriterDlg>(argc, argv, "QelPanel_WRITER_OR_READER");
}
