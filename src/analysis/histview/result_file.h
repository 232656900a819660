#pragma once

#include <QDateTime>
#include <QString>
#include <optional>
#include <vector>

#include "analysis/histview/distribution.h"

namespace qelora::histview {

struct TableFacts {
  QString channel;
  /// The channel's unit on the voltage scale; nothing on the code scale.
  std::optional<QString> unit;
  QDateTime time = QDateTime::currentDateTime();
};

/// Six lines of header, and a line for each column with the histogram and the laws that are on.
QString TableText(const Distribution& result, const TableFacts& facts);

/// The histogram of such a file, with exactly so many columns. A line without two numbers gives 0. Empty when the file
/// cannot be read.
std::optional<std::vector<float>> ReadReference(const QString& path, int columns);

}  // namespace qelora::histview
