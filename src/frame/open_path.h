#pragma once

#include <QString>
#include <QWidget>

namespace qelora::frame {

/// Shows a file or folder in the desktop's program for it, and tells the user where it lies when there is none.
void OpenPath(QWidget* parent, const QString& path);

}  // namespace qelora::frame
