#pragma once

#include <QStringList>
#include <optional>

class QWidget;

namespace qelora::recbrowse {

struct SaveDialog {
  QString title;
  QString folder;
  QString name = {};
  /// For `QFileDialog`. The last brackets of each hold its patterns, and are not shown.
  QStringList filters;
  /// Without the dot. A name that has none of them gets the first.
  QStringList extensions;
};

/// Asks where to save, and before overwriting. Empty when the user cancels.
std::optional<QString> AskSavePath(QWidget* parent, const SaveDialog& options);

}  // namespace qelora::recbrowse
