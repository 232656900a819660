#pragma once

#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <thread>
#include <vector>

#include "recording/writer/output_file.h"

namespace qelora::writer {

/// Appends samples to files on a thread of its own. A disk may pause for seconds, and what waits here meanwhile would
/// be lost at the server, where the ring of a fast channel lasts one.
class SampleWriter {
 public:
  ~SampleWriter() { Finish(); }

  /// A file without other owners is closed behind its last samples. Waits while the disk is far behind.
  void Write(std::shared_ptr<OutputFile> file, std::span<const float> samples);
  /// Returns when nothing waits to be written.
  void Finish();

  /// Throws the `FileError` of the first write that failed since the last `ForgetFailure`; only once.
  void Check();
  void ForgetFailure();

 private:
  struct Block {
    std::shared_ptr<OutputFile> file;
    std::vector<float> samples;
  };

  void Work(const std::stop_token& stop);

  std::mutex mutex_;
  std::condition_variable_any changed_;
  std::deque<Block> waiting_;  ///< The first is being written.
  std::size_t waiting_samples_ = 0;
  std::vector<std::vector<float>> spare_;
  std::size_t spare_samples_ = 0;
  std::optional<FileError> failure_;
  bool has_failed_ = false;
  std::jthread thread_{[this](const std::stop_token& stop) { Work(stop); }};
};

}  // namespace qelora::writer
