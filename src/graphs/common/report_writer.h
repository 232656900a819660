#pragma once

#include <functional>
#include <optional>

#include "frame/calc_queue.h"
#include "graphs/common/sweep_table.h"

namespace qelora::graphs {

/// Writes result files off the window's thread, one after the other.
class ReportWriter {
 public:
  /// `on_failure` gets the path, on the thread that made the writer.
  ReportWriter(const TableStyle& style, std::function<void(const QString&)> on_failure);

  /// Without a path the file gets the next free name in the result folder.
  void Write(Sweep sweep, std::optional<QString> path = {});
  /// Waits for all files, and tells of those that failed.
  void Finish() { reports_.Finish(); }

 private:
  struct Report {
    Sweep sweep;
    std::optional<QString> path;
    QDateTime time;
  };
  struct Outcome {
    QString path;
    bool is_stored;
  };

  static Outcome Store(const TableStyle& style, const Report& report);

  frame::CalcQueue<Report, Outcome> reports_;
};

}  // namespace qelora::graphs
