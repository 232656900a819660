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

/// Carries results by value from a worker to the thread that made the queue. The worker never waits for the window.
template <typename Result>
class ResultQueue {
 public:
  ResultQueue(Delivery delivery, std::function<void(const Result&)> receiver)
      : delivery_(delivery), receiver_(std::move(receiver)) {}

  /// The receiver is a method: `results_{Delivery::kLatest, this, &MainDialog::Show}`.
  template <typename Owner, typename Method>
  ResultQueue(Delivery delivery, Owner* owner, Method method) : ResultQueue(delivery, std::bind_front(method, owner)) {}

  /// May be called from any thread.
  void Post(Result result) {
    {
      const std::lock_guard lock(mutex_);
      if (delivery_ == Delivery::kLatest) waiting_.clear();
      waiting_.push_back(std::move(result));
    }
    wakeup_.Ring();
  }

  /// Drops what is waiting. Call it, with the worker paused, when results made with the old settings must not show.
  void Clear() {
    const std::lock_guard lock(mutex_);
    waiting_.clear();
  }

 private:
  /// After this time the event loop gets a turn, however much is waiting.
  static constexpr std::chrono::milliseconds kTimeSlice{20};

  std::optional<Result> Take() {
    const std::lock_guard lock(mutex_);
    if (waiting_.empty()) return std::nullopt;
    std::optional<Result> result(std::move(waiting_.front()));
    waiting_.pop_front();
    return result;
  }

  void Deliver() {
    const auto deadline = std::chrono::steady_clock::now() + kTimeSlice;
    while (const std::optional<Result> result = Take()) {
      receiver_(*result);
      if (std::chrono::steady_clock::now() > deadline) return wakeup_.Ring();
    }
  }

  const Delivery delivery_;
  const std::function<void(const Result&)> receiver_;
  std::mutex mutex_;
  std::deque<Result> waiting_;
  platform::Wakeup wakeup_{[this] { Deliver(); }};
};

}  // namespace qelora::frame
