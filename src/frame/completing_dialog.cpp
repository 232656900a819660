#include "frame/completing_dialog.h"

#include <QLineEdit>

namespace qelora::frame {

void CompletingDialog::accept() {
  const bool saves = acceptMode() == AcceptSave && !QFileInfo(selectedFiles().value(0)).isDir();
  auto* name = findChild<QLineEdit*>("fileNameEdit");
  if (saves && complete_) name->setText(complete_(name->text()));
  QFileDialog::accept();
}

}  // namespace qelora::frame
