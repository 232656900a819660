#include "simulator/wire/usb_device.h"

#include <utility>

namespace qelora::simulator {

namespace usb = drivers::usb;

UsbDevice::UsbDevice(const ModuleSpec& spec)
    : is_high_speed_(spec.hardware.wire->is_high_speed),
      firmware_(spec, {usb::kMostAdcBlockWords, usb::kMostDacBlockWords}) {
  for (const Pipe pipe : usb::kPipes) {
    const bool is_stream = pipe == Pipe::kAdc || pipe == Pipe::kDac;
    EndpointOf(pipe).framing = usb::Framing(!is_high_speed_ && (!is_stream || firmware_.GetModel().frames_streams));
  }
  thread_ = std::jthread([this](const std::stop_token& stop) { Run(stop); });
}

void UsbDevice::SetSurroundings(const Surroundings& surroundings) {
  const std::scoped_lock lock(work_mutex_);
  firmware_.Advance(Instant::Now());
  firmware_.SetSurroundings(surroundings);
}

bool UsbDevice::Submit(Pipe pipe, usb::Transfer& transfer) {
  const std::scoped_lock lock(queue_mutex_);
  auto& waiting = EndpointOf(pipe).waiting;
  waiting.push_back(&transfer);
  if (waiting.size() > 1) return true;  // The first is still waiting for data or room.
  has_news_ = true;
  submitted_.notify_one();
  return true;
}

void UsbDevice::Cancel(Pipe pipe) {
  const std::scoped_lock lock(work_mutex_);
  // A bus would have moved what is ready, however late this device's thread is.
  if (pipe == Pipe::kCommandIn || pipe == Pipe::kAdc) Serve(pipe);
  while (First(pipe)) EndFirst(pipe, usb::Outcome::kCancelled);
}

void UsbDevice::Run(const std::stop_token& stop) {
  while (!stop.stop_requested()) {
    std::unique_lock work(work_mutex_);
    firmware_.Advance(Instant::Now());
    for (const Pipe pipe : usb::kPipes) Serve(pipe);
    const auto tick = firmware_.Tick();
    work.unlock();

    std::unique_lock queue(queue_mutex_);
    submitted_.wait_for(queue, stop, tick, [this] { return std::exchange(has_news_, false); });
  }
}

void UsbDevice::Serve(Pipe pipe) {
  const bool is_in = pipe == Pipe::kCommandIn || pipe == Pipe::kAdc;
  while (const usb::Transfer* const transfer = First(pipe)) {
    if (!(is_in ? Fill(pipe, transfer->bytes) : Empty(pipe, transfer->bytes))) return;
    EndFirst(pipe, usb::Outcome::kDone);
  }
}

bool UsbDevice::Fill(Pipe pipe, std::span<std::uint8_t> bytes) {
  Endpoint& endpoint = EndpointOf(pipe);
  while (endpoint.moved < bytes.size()) {
    if (endpoint.unread.empty()) {
      const std::optional<usb::Block> block = NextBlock(pipe);
      if (!block) return false;
      endpoint.framing.Pack(*block, endpoint.block_bytes);
      endpoint.unread = std::span(endpoint.block_bytes).first(endpoint.framing.BytesPerBlock());
    }
    const std::size_t count = std::min(endpoint.unread.size(), bytes.size() - endpoint.moved);
    std::copy_n(endpoint.unread.begin(), count, bytes.begin() + endpoint.moved);
    endpoint.unread = endpoint.unread.subspan(count);
    endpoint.moved += count;
  }
  return true;
}

bool UsbDevice::Empty(Pipe pipe, std::span<const std::uint8_t> bytes) {
  Endpoint& endpoint = EndpointOf(pipe);
  while (pipe == Pipe::kCommandOut || firmware_.WantsDacBlock()) {
    std::span<const std::uint8_t> rest = bytes.subspan(endpoint.moved);
    const usb::Block* const block = endpoint.framing.Unpack(rest);
    if (block && pipe == Pipe::kCommandOut) firmware_.TakeCommand(std::bit_cast<qxadc::CardCommand>(*block));
    if (block && pipe == Pipe::kDac) firmware_.TakeDacBlock(std::bit_cast<usb::DacBlock>(*block));
    endpoint.moved = bytes.size() - (block ? rest.size() : 0);
    if (endpoint.moved == bytes.size()) return true;
  }
  return false;
}

std::optional<usb::Block> UsbDevice::NextBlock(Pipe pipe) {
  if (pipe == Pipe::kCommandIn) {
    const auto reply = firmware_.NextReply();
    return reply ? std::optional(std::bit_cast<usb::Block>(*reply)) : std::nullopt;
  }
  usb::AdcBlock block{};
  const auto number = firmware_.NextAdcBlock(block.words);
  block.number = number.value_or(0);
  return number ? std::optional(std::bit_cast<usb::Block>(block)) : std::nullopt;
}

usb::Transfer* UsbDevice::First(Pipe pipe) {
  const std::scoped_lock lock(queue_mutex_);
  const auto& waiting = EndpointOf(pipe).waiting;
  return waiting.empty() ? nullptr : waiting.front();
}

void UsbDevice::EndFirst(Pipe pipe, usb::Outcome outcome) {
  Endpoint& endpoint = EndpointOf(pipe);
  std::unique_lock lock(queue_mutex_);
  const usb::Transfer* const transfer = endpoint.waiting.front();
  endpoint.waiting.pop_front();
  lock.unlock();
  transfer->on_end(outcome, std::exchange(endpoint.moved, 0));
}

}  // namespace qelora::simulator
