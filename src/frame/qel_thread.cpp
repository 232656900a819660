#include "frame/qel_thread.h"

#include <algorithm>
#include <utility>

namespace qelora::frame {

/// Not all that concerns a worker comes with a hold.
constexpr std::chrono::milliseconds kLongestSleep{200};

CCustomQelThread::Hold::Hold(const CCustomQelThread& thread) : thread_(thread) {
  std::unique_lock lock(thread_.mutex_);
  ++thread_.holds_;
  thread_.WaitForEndOfPass(lock);
}

CCustomQelThread::Hold::~Hold() {
  const std::lock_guard lock(thread_.mutex_);
  thread_.was_held_ = true;
  if (--thread_.holds_ == 0) thread_.changed_.notify_all();
}

CCustomQelThread::~CCustomQelThread() {
  Stop();
}

void CCustomQelThread::Resume() {
  const std::lock_guard lock(mutex_);
  if (ended_) return;
  paused_ = false;
  resumed_ = true;
  if (!worker_.joinable()) {
    worker_ = std::jthread([this] { Work(); });
    worker_id_ = worker_.get_id();
  }
  changed_.notify_all();
}

bool CCustomQelThread::Pause() {
  std::unique_lock lock(mutex_);
  const bool was_running = !std::exchange(paused_, true) && !ended_;
  WaitForEndOfPass(lock);
  return was_running;
}

void CCustomQelThread::Stop() {
  {
    const std::lock_guard lock(mutex_);
    ended_ = true;
    changed_.notify_all();
    if (std::this_thread::get_id() == worker_id_) return;
  }
  if (worker_.joinable()) worker_.join();
}

bool CCustomQelThread::IsRunning() const {
  const std::lock_guard lock(mutex_);
  return !paused_ && !ended_;
}

void CCustomQelThread::SetPollInterval(std::chrono::milliseconds interval) {
  const std::lock_guard lock(mutex_);
  poll_interval_ = interval;
}

void CCustomQelThread::Work() {
  std::unique_lock lock(mutex_);
  while (true) {
    changed_.wait(lock, [this] { return ended_ || (!paused_ && holds_ == 0); });
    if (ended_) return;
    resumed_ = false;
    in_pass_ = true;
    idle_until_ = {};
    lock.unlock();
    BeginPass();
    const Next next = RunPass();
    lock.lock();
    in_pass_ = was_held_ = false;
    changed_.notify_all();

    if (next == Next::kEnd) ended_ = true;
    if (next == Next::kPause && !resumed_) paused_ = true;
    if (next == Next::kAfterPollInterval) Sleep(lock);
  }
}

void CCustomQelThread::Sleep(std::unique_lock<std::mutex>& lock) {
  const Clock::time_point now = Clock::now();
  const Clock::time_point poll = now + poll_interval_;
  const Clock::time_point wake = std::max(poll, std::min(idle_until_, now + kLongestSleep));
  changed_.wait_until(lock, wake, [&] { return ended_ || resumed_ || (was_held_ && wake > poll); });
}

void CCustomQelThread::WaitForEndOfPass(std::unique_lock<std::mutex>& lock) const {
  if (std::this_thread::get_id() != worker_id_) changed_.wait(lock, [this] { return !in_pass_; });
}

}  // namespace qelora::frame
