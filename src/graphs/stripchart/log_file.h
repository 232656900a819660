#pragma once

#include <QString>
#include <cstdint>
#include <optional>
#include <vector>

#include "graphs/stripchart/table_text.h"
#include "platform/file_descriptor.h"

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
  double first_date = 0;  ///< Of the log; 0 when it had none.
  /// The last of them, oldest first, with at most `kRestoredRows` values.
  std::vector<Point> newest;
};

/// The continuous log. It adds whole lines, and never writes over a file, nor into one whose header names other columns
/// or that another program has taken.
class LogFile {
 public:
  struct Outcome {
    QString path;
    bool is_written = false;
    EarlierLines earlier = {};
  };

  explicit LogFile(QString folder) : folder_(std::move(folder)) {}

  /// `Append` changes it on a Sunday.
  const LogName& name() const { return name_; }
  void SetName(const LogName& name) { name_ = name; }

  /// Adds the point's line, after reading back up to `lines_to_read` earlier ones.
  Outcome Append(const TableHeader& header, const Point& point, int lines_to_read = 0);

 private:
  /// The file that is being written, and for what it was chosen.
  struct Taken {
    QString first_path;
    TableHeader header;
    QString path;
    platform::FileDescriptor file;  ///< Holds the lock.
  };

  QString PathOn(QDate day, const QString& base) const;
  /// Finds the file for these columns: the first of the log's names that is free or has them. Returns its path, or that
  /// at which the search has failed.
  QString Take(const TableHeader& header, QDate day);

  const QString folder_;
  LogName name_;
  Taken taken_;
};

}  // namespace qelora::stripchart
