#include "recording/sigsweep/folder_dialog.h"

#include <QGridLayout>
#include <QLabel>

namespace qelora::sigsweep {

CFolderDialog::CFolderDialog(const QString& start_folder, QWidget* parent)
    : QFileDialog(parent, "Current Selection", start_folder) {
  setFileMode(Directory);
  setOption(ShowDirsOnly);

  auto* status = new QLabel(this);
  if (auto* grid = qobject_cast<QGridLayout*>(layout())) grid->addWidget(status, grid->rowCount(), 0, 1, -1);
  const auto show_path = [status](const QString& path) {
    constexpr int kLongestStatus = 35;
    status->setText(path.size() > kLongestStatus ? path.left(kLongestStatus) + "..." : path);
  };
  show_path(start_folder);
  connect(this, &QFileDialog::currentChanged, status, show_path);
  connect(this, &QFileDialog::directoryEntered, status, show_path);
}

}  // namespace qelora::sigsweep
