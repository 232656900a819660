#pragma once

#include <QByteArray>
#include <charconv>

#include "frame/result_file.h"
#include "graphs/common/sweep.h"
#include "platform/files.h"

/// The oscilloscopes' result file. See docs/formats/sweep-table.md.
namespace qelora::graphs {

/// All in which the programs' tables differ.
struct TableStyle {
  const char* file_prefix;
  platform::TextEncoding encoding;
  /// Of the rows, with a precision of 6 whatever the values: `general` is "%g", and `fixed` "%f".
  std::chars_format numbers;
  /// Fills in the channel, the comment and the details.
  void (*describe)(const Sweep& sweep, const QString& file_name, frame::ResultHeader& header);
};

/// The bytes of a file of that name, recorded at that time.
QByteArray SweepTable(const Sweep& sweep, const TableStyle& style, const QString& file_name, const QDateTime& time);

}  // namespace qelora::graphs
