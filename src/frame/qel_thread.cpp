#include "frame/qel_thread.h"

#include <utility>

namespace qelora::frame {

CCustomQelThread::Hold::Hold(const CCustomQelThread& thread) : thread_(thread) {
  std::unique_lock lock(thread_.mutex_);
  ++thread_.holds_;
  thread_.WaitForEndOfPass(lock);
}

CCustomQelThread::Hold::~Hold() {
  const std::lock_guard lock(thread_.mutex_);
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
    lock.unlock();
    const Next next = RunPass();
    lock.lock();
    in_pass_ = false;
    changed_.notify_all();

    if (next == Next::kEnd) ended_ = true;
    if (next == Next::kPause && !resumed_) paused_ = true;
    if (next == Next::kAfterPollInterval) {
      changed_.wait_for(lock, poll_interval_, [this] { return ended_ || resumed_; });
    }
  }
}

void CCustomQelThread::WaitForEndOfPass(std::unique_lock<std::mutex>& lock) const {
  if (std::this_thread::get_id() != worker_id_) changed_.wait(lock, [this] { return !in_pass_; });
}

}  // namespace qelora::frame
