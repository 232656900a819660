#pragma once

#include <QString>
#include <QWidget>
#include <optional>

namespace qelora::reader {

/// Lets the user pick a folder, or any file in it. The result ends in "/".
std::optional<QString> AskForRecordFolder(QWidget* parent, const QString& current);

}  // namespace qelora::reader
