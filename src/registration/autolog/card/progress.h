#pragma once

#include <QString>
#include <cstdint>
#include <functional>

#include "platform/clock.h"

namespace qelora::autolog {

struct TransferProgress {
  QString file_name;
  double file_percent = 0;
  double total_percent = 0;
  QString remaining;  ///< Empty until there is an estimate.
};

QString FormatRemainingTime(double seconds);

/// Counts the bytes of a batch of files, and shows its progress at most 20 times a second.
class ProgressMeter {
 public:
  using Show = std::function<void(const TransferProgress&)>;

  ProgressMeter(std::int64_t total_bytes, Show show, const platform::Clock& clock = platform::SystemClock());

  void StartFile(const QString& name, std::int64_t bytes);
  void Add(std::int64_t bytes);

 private:
  const std::int64_t total_bytes_;
  const Show show_;
  const platform::Clock& clock_;
  TransferProgress progress_;
  std::int64_t file_bytes_ = 0;
  std::int64_t file_moved_ = 0;
  std::int64_t moved_ = 0;
  std::int64_t moved_at_estimate_ = 0;
  platform::Clock::SteadyTime estimated_at_;
  platform::Clock::SteadyTime next_show_;
};

}  // namespace qelora::autolog
