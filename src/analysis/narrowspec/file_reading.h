#pragma once

#include <QFileDialog>

namespace qelora::narrowspec {

/// Asks for a result file, and for how its curve would be drawn. The choices stay in the dialog's controls.
class CFileReading : public QFileDialog {
 public:
  explicit CFileReading(QWidget* parent);
};

}  // namespace qelora::narrowspec
