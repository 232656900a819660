#pragma once

#include <QFileDialog>

namespace qelora::recording {

/// Lets the user pick a folder of signals, or any file in it.
class FolderDialog : public QFileDialog {
 public:
  FolderDialog(QWidget* parent, const QString& current);

  /// A double click enters a folder; the button takes it.
  void accept() override;
};

}  // namespace qelora::recording
