#include "generators/common/control/law_thread.h"

#include <utility>

#include "platform/thread_priority.h"

namespace qelora::shaker {

LawThread::LawThread(std::unique_ptr<ControlLaw> law, const platform::Clock& clock)
    : law_(std::move(law)), clock_(clock), thread_(std::bind_front(&LawThread::Run, this)) {}

void LawThread::Post(std::function<void(ControlLaw&)> command) {
  const std::lock_guard lock(mutex_);
  commands_.push_back(std::move(command));
}

void LawThread::Wait() {
  if (thread_.joinable()) thread_.join();
}

void LawThread::Run(const std::stop_token& stop) {
  platform::RaiseThreadPriority();
  while (!stop.stop_requested() && !law_->HasEnded()) {
    std::unique_lock lock(mutex_);
    const auto commands = std::exchange(commands_, {});
    lock.unlock();
    for (const auto& command : commands) command(*law_);
    law_->Step();
    clock_.SleepFor(kLawStep, stop);
  }
  law_->Stop();
}

}  // namespace qelora::shaker
