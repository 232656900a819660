#pragma once

#include <chrono>
#include <deque>
#include <functional>
#include <mutex>
#include <optional>
#include <utility>

#include "platform/wakeup.h"

namespace qelora::frame {

/// What a window that is slower than its worker gets.
enum class Delivery {
  kEvery,   ///< all results, in order: rows of a spectrogram, points of a history
  kLatest,  ///< only the newest: a trace, a spectrum
};

/// Values on their way from one thread to another.
template <typename Value>
class WaitingLine {
 public:
  explicit WaitingLine(Delivery delivery) : delivery_(delivery) {}

  void Push(Value value) {
    const std::lock_guard lock(mutex_);
    if (delivery_ == Delivery::kLatest) values_.clear();
    values_.push_back(std::move(value));
  }

  /// The oldest, if any waits.
  std::optional<Value> Take() {
    const std::lock_guard lock(mutex_);
    if (values_.empty()) return std::nullopt;
    Value value = std::move(values_.front());
    values_.pop_front();
    return value;
  }

  void Clear() {
    const std::lock_guard lock(mutex_);
    values_.clear();
  }

 private:
  const Delivery delivery_;
  std::mutex mutex_;
  std::deque<Value> values_;
};

/// Carries results by value from a worker to the thread that made the queue. The worker never waits for the window.
template <typename Result>
class ResultQueue {
 public:
  ResultQueue(Delivery delivery, std::function<void(const Result&)> receiver)
      : waiting_(delivery), receiver_(std::move(receiver)) {}

  /// The receiver is a method: `results_{Delivery::kLatest, this, &MainDialog::Show}`.
  template <typename Owner, typename Method>
  ResultQueue(Delivery delivery, Owner* owner, Method method) : ResultQueue(delivery, std::bind_front(method, owner)) {}

  /// May be called from any thread.
  void Post(Result result) {
    waiting_.Push(std::move(result));
    wakeup_.Ring();
  }

  /// Drops what is waiting. Call it, with the worker paused, when results made with the old settings must not show.
  void Clear() { waiting_.Clear(); }

  /// Delivers all that is waiting, at once: for a window that closes and must lose nothing.
  void Flush() {
    while (const std::optional<Result> result = waiting_.Take()) receiver_(*result);
  }

 private:
  /// After this time the event loop gets a turn, however much is waiting.
  static constexpr std::chrono::milliseconds kTimeSlice{20};

  void Deliver() {
    const auto deadline = std::chrono::steady_clock::now() + kTimeSlice;
    while (const std::optional<Result> result = waiting_.Take()) {
      receiver_(*result);
      if (std::chrono::steady_clock::now() > deadline) return wakeup_.Ring();
    }
  }

  WaitingLine<Result> waiting_;
  const std::function<void(const Result&)> receiver_;
  platform::Wakeup wakeup_{[this] { Deliver(); }};
};

}  // namespace qelora::frame
