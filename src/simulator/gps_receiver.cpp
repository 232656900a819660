#include "simulator/gps_receiver.h"

#include <algorithm>
#include <utility>

#include "simulator/gps_sentences.h"

namespace qelora::simulator {
namespace {

/// With the start and the stop bit.
constexpr double kBitsPerUartByte = 10;
/// When nobody reads, the oldest bytes go.
constexpr std::size_t kUartBufferBytes = 16'384;
/// Any more is a step of the computer's clock.
constexpr std::chrono::seconds kLongestReceiverCatchUp{10};
/// No text comes through at a wrong rate: this bit stands for that.
constexpr char kGarbledBit = '\x80';

}  // namespace

void GpsReceiver::Advance(std::chrono::nanoseconds computer_time) {
  using std::chrono::nanoseconds;
  using std::chrono::seconds;
  const nanoseconds elapsed = computer_time - std::exchange(computer_time_, computer_time);
  if (!buffering_) return;
  const nanoseconds end = Time();
  for (nanoseconds time = end - std::min<nanoseconds>(elapsed, kLongestReceiverCatchUp); time < end;) {
    const seconds next_second = std::chrono::floor<seconds>(time) + seconds(1);
    const nanoseconds until = std::min<nanoseconds>(next_second, end);
    Transmit(until - std::exchange(time, until));
    if (time == next_second && unsent_.empty() && !spec_.recording) unsent_ = GpsSentences(spec_, next_second.count());
  }
}

void GpsReceiver::Change(const GpsSpec& spec) {
  if (spec.recording != spec_.recording) unsent_ = spec.recording.value_or("");
  spec_ = spec;
}

std::chrono::nanoseconds GpsReceiver::Time() const {
  return computer_time_ + std::chrono::round<std::chrono::nanoseconds>(std::chrono::duration<double>(spec_.offset_s));
}

void GpsReceiver::Describe(qxadc::DeviceInfoBlock& block) const {
  const auto second = static_cast<std::uint8_t>(std::chrono::floor<std::chrono::seconds>(Time()).count());
  block.clock_status = spec_.fix ? qxadc::kClockStatusLocked | second : 0;
  block.satellites = SatellitesInUse(spec_);
  block.clock_synchronised = spec_.fix;
}

void GpsReceiver::StartBuffering() {
  buffering_ = true;
  unsent_ = spec_.recording.value_or("");
  received_.clear();
}

std::optional<int> GpsReceiver::Read(std::span<std::uint8_t> bytes) {
  if (!buffering_) return std::nullopt;
  const std::size_t count = std::min(bytes.size(), received_.size());
  std::copy_n(received_.begin(), count, bytes.begin());
  received_.erase(0, count);
  return static_cast<int>(count);
}

void GpsReceiver::Transmit(std::chrono::nanoseconds duration) {
  bytes_due_ += std::chrono::duration<double>(duration).count() * spec_.baud / kBitsPerUartByte;
  const std::size_t count = std::min(static_cast<std::size_t>(bytes_due_), unsent_.size());
  const bool understood = uart_.baud == spec_.baud && uart_.parity == 0;
  for (const char byte : std::string_view(unsent_).substr(0, count)) {
    received_ += understood ? byte : static_cast<char>(byte | kGarbledBit);
  }
  unsent_.erase(0, count);
  bytes_due_ = unsent_.empty() ? 0 : bytes_due_ - static_cast<double>(count);
  if (received_.size() > kUartBufferBytes) received_.erase(0, received_.size() - kUartBufferBytes);
}

}  // namespace qelora::simulator
