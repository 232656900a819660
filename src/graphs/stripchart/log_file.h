#pragma once

#include <QString>
#include <cstdint>
#include <optional>
#include <vector>

#include "graphs/stripchart/table_text.h"

namespace qelora::stripchart {

/// What a log's name is made of.
struct LogName {
  QString base;
  FileMode mode = FileMode::kOneFile;
  QString week;  ///< The date of the last Sunday on which a weekly log was written.

  bool operator==(const LogName&) const = default;
};

/// The lines that a log had before it was continued.
struct EarlierLines {
  std::int64_t count = 0;
  /// The last of them, oldest first, with at most `kRestoredRows` values. An unreadable one has gaps.
  std::vector<Point> newest;
};

/// The continuous log. It adds whole lines, and never writes over a file nor into one whose header names other columns.
class LogFile {
 public:
  struct Outcome {
    QString path;
    bool is_written = false;
    EarlierLines earlier = {};
  };

  explicit LogFile(QString folder) : folder_(std::move(folder)) {}

  /// `Append` changes it on a Sunday, and when its file has other columns.
  const LogName& name() const { return name_; }
  void SetName(const LogName& name) { name_ = name; }

  /// Adds the point's line, after reading back up to `lines_to_read` earlier ones.
  Outcome Append(const TableHeader& header, const Point& point, int lines_to_read = 0);

 private:
  QString PathOn(QDate day) const;

  const QString folder_;
  LogName name_;
};

}  // namespace qelora::stripchart
