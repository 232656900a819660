#include "simulator/wire/usb_device.h"

#include <utility>

namespace qelora::simulator {

namespace usb = drivers::usb;

namespace {

constexpr std::size_t kShortReplyBytes = 100;

}  // namespace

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
  Advance();
  firmware_.SetSurroundings(surroundings);
}

bool UsbDevice::Submit(Pipe pipe, usb::Transfer& transfer) {
  const std::scoped_lock lock(queue_mutex_);
  auto& waiting = EndpointOf(pipe).waiting;
  waiting.push_back(&transfer);
  if (waiting.size() > 1) return true;  // The first is still waiting for data or room.
  if (pipe == Pipe::kCommandOut) commanded_at_ = Instant::Now();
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
    Advance();
    for (const Pipe pipe : {Pipe::kCommandIn, Pipe::kAdc, Pipe::kDac}) Serve(pipe);
    Load(Pipe::kCommandIn);
    const auto tick = replies_.empty() ? firmware_.Tick() : kTickWhileReplying;
    work.unlock();

    std::unique_lock queue(queue_mutex_);
    submitted_.wait_for(queue, stop, tick, [this] { return std::exchange(has_news_, false); });
  }
}

void UsbDevice::Advance() {
  const Instant now = Instant::Now();  // A command that has yet to come is later.
  std::unique_lock queue(queue_mutex_);
  const std::optional<Instant> commanded_at = std::exchange(commanded_at_, std::nullopt);
  queue.unlock();
  firmware_.Advance(commanded_at.value_or(now));
  if (commanded_at) ServeFirst(Pipe::kCommandOut);
}

void UsbDevice::Serve(Pipe pipe) {
  while (ServeFirst(pipe)) continue;
}

bool UsbDevice::ServeFirst(Pipe pipe) {
  const bool is_in = pipe == Pipe::kCommandIn || pipe == Pipe::kAdc;
  const usb::Transfer* const transfer = First(pipe);
  if (!transfer || !(is_in ? Fill(pipe, transfer->bytes) : Empty(pipe, transfer->bytes))) return false;
  EndFirst(pipe, usb::Outcome::kDone);
  return true;
}

bool UsbDevice::Fill(Pipe pipe, std::span<std::uint8_t> bytes) {
  Endpoint& endpoint = EndpointOf(pipe);
  while (endpoint.moved < bytes.size()) {
    if (endpoint.unread.empty() && !Load(pipe)) return false;
    const std::size_t count = std::min(endpoint.unread.size(), bytes.size() - endpoint.moved);
    std::copy_n(endpoint.unread.begin(), count, bytes.begin() + endpoint.moved);
    endpoint.unread = endpoint.unread.subspan(count);
    endpoint.moved += count;
    if (count % usb::kPacketBytes != 0) return true;  // A short packet ends a transfer.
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

bool UsbDevice::Load(Pipe pipe) {
  Endpoint& endpoint = EndpointOf(pipe);
  if (!endpoint.unread.empty()) return true;
  std::size_t size = endpoint.framing.BytesPerBlock();
  if (pipe == Pipe::kCommandIn) {
    const std::optional<Reply> reply = NextReply();
    if (!reply) return false;
    endpoint.framing.Pack(reply->block, endpoint.block_bytes);
    if (!reply->is_whole) size = size == usb::kBlockBytes ? kShortReplyBytes : 3 * usb::kPacketBytes;
  } else {
    usb::AdcBlock block{};
    const std::optional<std::uint64_t> number = firmware_.NextAdcBlock(block.words);
    if (!number) return false;
    block.number = *number;
    endpoint.framing.Pack(std::bit_cast<usb::Block>(block), endpoint.block_bytes);
  }
  endpoint.unread = std::span(endpoint.block_bytes).first(size);
  return true;
}

std::optional<UsbDevice::Reply> UsbDevice::NextReply() {
  if (replies_.empty()) {
    if (const auto reply = firmware_.NextReply()) QueueReply(std::bit_cast<usb::Block>(*reply));
  }
  if (replies_.empty() || replies_.front().due > Instant::Now().monotonic) return std::nullopt;
  const Reply reply = replies_.front();
  replies_.pop_front();
  return reply;
}

void UsbDevice::QueueReply(const usb::Block& reply) {
  switch (firmware_.Faults().replies) {
    case Replies::kPrompt:
      break;
    case Replies::kLate:
      replies_.push_back({.block = reply, .due = Instant::Now().monotonic + kLateness});
      return;
    case Replies::kTwice:
      replies_.push_back({reply});
      break;
    case Replies::kAfterPart:
      replies_.push_back({.block = reply, .is_whole = false});
      break;
    case Replies::kAfterOther:
      replies_.push_back(
          {std::bit_cast<usb::Block>(qxadc::CardCommand{.code = qxadc::CommandCode::kFileDataReply, .length = 504})});
      break;
  }
  replies_.push_back({reply});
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
  if (pipe == Pipe::kCommandOut && !endpoint.waiting.empty()) commanded_at_ = Instant::Now();
  lock.unlock();
  transfer->on_end(outcome, std::exchange(endpoint.moved, 0));
}

}  // namespace qelora::simulator
