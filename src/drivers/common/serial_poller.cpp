#include "drivers/common/serial_poller.h"

#include <algorithm>

#include "platform/waiting.h"

namespace qelora::drivers {
namespace {

/// At 115200 baud one reply holds 44 ms.
constexpr std::chrono::milliseconds kPollInterval{20};
/// For a reader that has stopped: newer bytes are lost.
constexpr std::size_t kMostKeptBytes = 1 << 16;

}  // namespace

StatusWord SerialPoller::Start() {
  Stop();
  if (const StatusWord code = Fetch(); code != 0) return code;
  const std::scoped_lock lock(mutex_);
  received_.emplace();
  thread_ = std::jthread([this](const std::stop_token& stop) {
    while (platform::SleepUnlessStopped(kPollInterval, stop)) {
      const std::scoped_lock turn(turn_);
      if (!is_paused_) Fetch();
    }
  });
  return 0;
}

void SerialPoller::Stop() {
  thread_ = {};
  const std::scoped_lock lock(mutex_);
  received_.reset();
}

void SerialPoller::Pause(bool on) {
  const std::scoped_lock turn(turn_);
  is_paused_ = on;
}

std::optional<int> SerialPoller::Read(std::span<std::uint8_t> bytes) {
  const std::scoped_lock lock(mutex_);
  if (!received_) return std::nullopt;
  const auto count = static_cast<int>(std::min(bytes.size(), received_->size()));
  std::copy_n(received_->begin(), count, bytes.begin());
  received_->erase(received_->begin(), received_->begin() + count);
  return count;
}

StatusWord SerialPoller::Fetch() {
  qxadc::CardCommand room;
  for (std::size_t fetched = 0; fetched < kMostKeptBytes; fetched += sizeof room.payload) {
    std::span<std::uint8_t> bytes = room.payload;
    if (const StatusWord code = driver_.ReadBytes(bytes); code != 0) return code;
    const std::scoped_lock lock(mutex_);
    if (received_ && received_->size() < kMostKeptBytes)
      received_->insert(received_->end(), bytes.begin(), bytes.end());
    if (bytes.size() < sizeof room.payload) break;
  }
  return 0;
}

}  // namespace qelora::drivers
