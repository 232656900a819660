#include "recording/writer/sample_writer.h"

#include <malloc.h>

#include <utility>

#include "platform/bytes.h"
#include "platform/thread_priority.h"

namespace qelora::writer {
namespace {

/// Half a gigabyte: two seconds of the fastest modules that the server can hold.
constexpr std::size_t kMostWaitingSamples = std::size_t{128} << 20;
/// A block of each of their channels. What a slow disk took beyond that is given back.
constexpr std::size_t kMostSpareSamples = std::size_t{8} << 20;

}  // namespace

void SampleWriter::Write(std::shared_ptr<OutputFile> file, std::span<const float> samples) {
  std::unique_lock lock(mutex_);
  changed_.wait(lock, [this] { return waiting_samples_ < kMostWaitingSamples; });
  std::vector<float> copy;
  if (!spare_.empty()) {
    copy = std::move(spare_.back());
    spare_.pop_back();
    spare_samples_ -= copy.capacity();
  }
  lock.unlock();
  copy.assign(samples.begin(), samples.end());
  lock.lock();
  waiting_samples_ += samples.size();
  waiting_.push_back({std::move(file), std::move(copy)});
  changed_.notify_all();
}

void SampleWriter::Finish() {
  std::unique_lock lock(mutex_);
  changed_.wait(lock, [this] { return waiting_.empty(); });
  spare_.clear();
  spare_samples_ = 0;
}

void SampleWriter::Check() {
  const std::scoped_lock lock(mutex_);
  if (const std::optional<FileError> failure = std::exchange(failure_, std::nullopt)) throw FileError(*failure);
}

void SampleWriter::ForgetFailure() {
  const std::scoped_lock lock(mutex_);
  failure_.reset();
  has_failed_ = false;
}

void SampleWriter::Work(const std::stop_token& stop) {
  platform::RaiseThreadPriority();
  bool has_excess = false;
  std::unique_lock lock(mutex_);
  while (changed_.wait(lock, stop, [this] { return !waiting_.empty(); })) {
    Block& block = waiting_.front();
    lock.unlock();
    try {
      block.file->Write(platform::BytesOf(block.samples));
    } catch (const FileError& error) {
      const std::scoped_lock failed(mutex_);
      if (!std::exchange(has_failed_, true)) failure_ = error;
    }
    block.file.reset();  // Closes a complete file, which on some volumes takes as long as writing it.
    lock.lock();
    waiting_samples_ -= block.samples.size();
    if (spare_samples_ + block.samples.capacity() <= kMostSpareSamples) {
      spare_samples_ += block.samples.capacity();
      spare_.push_back(std::move(block.samples));
    } else {
      has_excess = true;
    }
    waiting_.pop_front();
    changed_.notify_all();
    if (waiting_.empty() && std::exchange(has_excess, false)) {
      lock.unlock();
      ::malloc_trim(0);  // Small blocks stay with the process otherwise.
      lock.lock();
    }
  }
}

}  // namespace qelora::writer
