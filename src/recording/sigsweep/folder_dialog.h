#pragma once

#include <QFileDialog>

namespace qelora::sigsweep {

/// Chooses a folder, and shows the current choice in a status line.
class CFolderDialog : public QFileDialog {
 public:
  CFolderDialog(const QString& start_folder, QWidget* parent);
};

}  // namespace qelora::sigsweep
