#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <thread>

namespace qelora::frame {

/// A worker thread that runs in passes and is paused, resumed and stopped between them. It is born paused.
/// One thread owns it. A derived class calls `Stop` in its destructor.
class CCustomQelThread {
 public:
  using Clock = std::chrono::steady_clock;

  /// While it lives the worker is between two passes, so the owner may touch what the worker uses. Holds may nest; on
  /// the worker's own thread one does nothing.
  class [[nodiscard]] Hold {
   public:
    explicit Hold(const CCustomQelThread& thread);
    ~Hold();
    Hold(const Hold&) = delete;
    Hold& operator=(const Hold&) = delete;

   private:
    const CCustomQelThread& thread_;
  };

  virtual ~CCustomQelThread();

  void Resume();
  /// Returns when the current pass is over. False when the thread was paused already, or has ended.
  bool Pause();
  /// Ends the thread for good after its current pass, and joins it unless that pass is the caller.
  void Stop();

  /// Neither paused nor ended.
  bool IsRunning() const;
  void SetPollInterval(std::chrono::milliseconds interval);

 protected:
  /// What follows a pass.
  enum class Next {
    kAtOnce,
    kAfterPollInterval,
    kPause,  ///< unless `Resume` was called during the pass
    kEnd,
  };

  CCustomQelThread() = default;
  virtual Next RunPass() = 0;
  /// Runs on the worker's thread before each `RunPass`.
  virtual void BeginPass() {}
  /// For a pass that returns `kAfterPollInterval`, and knows that there is nothing to do before that time: the thread
  /// sleeps until then, but no longer than 0.2 s. A hold ends such a sleep, since it may have changed everything.
  void SleepUntil(Clock::time_point time) { idle_until_ = time; }

 private:
  void Work();
  void Sleep(std::unique_lock<std::mutex>& lock);
  void WaitForEndOfPass(std::unique_lock<std::mutex>& lock) const;

  mutable std::mutex mutex_;
  mutable std::condition_variable changed_;
  mutable int holds_ = 0;
  mutable bool was_held_ = false;  ///< Since the last pass.
  bool paused_ = true;
  bool resumed_ = false;
  bool in_pass_ = false;
  bool ended_ = false;
  std::chrono::milliseconds poll_interval_{20};
  Clock::time_point idle_until_;
  std::thread::id worker_id_;
  std::jthread worker_;
};

}  // namespace qelora::frame
