#include "recording/sigsweep/command_queue.h"

namespace qelora::sigsweep {
namespace {

constexpr std::size_t kMostCommands = 256;
constexpr qsizetype kMostCharacters = kLongestCommandBytes;

}  // namespace

bool CommandQueue::Push(Command command) {
  const std::lock_guard lock(mutex_);
  if (commands_.size() >= kMostCommands || characters_ + command.text.size() > kMostCharacters) return false;
  characters_ += command.text.size();
  commands_.push_back(std::move(command));
  attention_.request_stop();
  changed_.notify_one();
  return true;
}

std::optional<Command> CommandQueue::Pop() {
  std::unique_lock lock(mutex_);
  changed_.wait(lock, [this] { return is_closed_ || !commands_.empty(); });
  if (is_closed_) return std::nullopt;
  Command command = std::move(commands_.front());
  commands_.pop_front();
  characters_ -= command.text.size();
  if (commands_.empty()) attention_ = {};
  return command;
}

std::stop_token CommandQueue::Attention() {
  const std::lock_guard lock(mutex_);
  return attention_.get_token();
}

void CommandQueue::Close() {
  const std::lock_guard lock(mutex_);
  is_closed_ = true;
  attention_.request_stop();
  changed_.notify_one();
}

}  // namespace qelora::sigsweep
