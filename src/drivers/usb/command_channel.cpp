#include "drivers/usb/command_channel.h"

#include <utility>
#include <vector>

#include "drivers/common/parameter_block.h"
#include "qxadc/file_blocks.h"

namespace qelora::drivers::usb {
namespace {

using namespace std::chrono_literals;
using platform::Clock;
using qxadc::CardCommand;

constexpr auto kPatience = 10s;
constexpr auto kPatienceForCaller = 12s;
/// These are the bus's times, and so always the computer's.
constexpr auto kDrainTime = 1ms;
constexpr auto kUsualReplyTime = 100ms;
constexpr auto kReadAheadTime = 50ms;
constexpr auto kLookForTurn = 10ms;

struct Ending {
  Outcome outcome = Outcome::kFailed;
  std::size_t moved = 0;
};

/// One transfer, cancelled at the deadline or when a stop is requested. `repeats` is asked whenever all bytes have been
/// moved; on true the transfer is made again at once, without waking this thread.
Ending TransferAndWait(Device& device, Pipe pipe, std::span<std::uint8_t> bytes, Clock::SteadyTime deadline,
                       const Clock& clock, const std::stop_token& stop, const std::function<bool()>& repeats = {}) {
  Ending ending;
  std::stop_source wake;
  const std::stop_callback pass_on(stop, [&] { wake.request_stop(); });
  Transfer transfer{
      bytes, [&](Outcome outcome, std::size_t moved) {
        ending = {outcome, moved};
        if (repeats && outcome != Outcome::kFailed && moved == bytes.size() && repeats() && outcome == Outcome::kDone) {
          if (device.Submit(pipe, transfer)) return;
          ending = {};
        }
        wake.request_stop();
      }};
  if (stop.stop_requested() || !device.Submit(pipe, transfer)) return ending;
  clock.SleepUntil(deadline, wake.get_token());
  device.Cancel(pipe);
  return ending;
}

}  // namespace

void Drain(Device& device, Pipe pipe, std::size_t bytes) {
  std::vector<std::uint8_t> stale(bytes);
  const Clock& clock = platform::SystemClock();
  TransferAndWait(device, pipe, stale, clock.Now() + kDrainTime, clock, {});
}

CommandChannel::CommandChannel(Device& device, const Clock& clock)
    : device_(device), clock_(clock), framed_(!device.IsHighSpeed()), last_use_(clock.Now()), writer_(framed_) {}

template <typename Work>
StatusWord CommandChannel::Use(StatusWord late, Work work) {
  const Clock::SteadyTime deadline = clock_.Now() + kPatience;
  std::unique_lock lock(mutex_, std::defer_lock);
  while (!lock.try_lock_for(kLookForTurn)) {
    if (clock_.Now() >= deadline) return late;
  }
  const StatusWord code = work();
  last_use_ = clock_.Now();
  return code;
}

StatusWord CommandChannel::Exchange(CardCommand& command) {
  return Use(status::kChannelBusy, [&] {
    CardCommand awaited;
    if (std::exchange(caller_awaits_reply_, false) && !Read(awaited, {kUsualReplyTime, platform::SystemClock()})) {
      kept_replies_.push_back(awaited);
    }
    const Result written = Write(command);
    if (written == Fault::kTimedOut) is_silent_ = true;
    if (written && written != Fault::kShort) return StatusOf(written, status::kWriteTimedOut);
    const Result read = Read(command, PatienceFor(kPatience));
    if (read == Fault::kTimedOut) is_silent_ = true;
    return read ? StatusOf(read, status::kReadTimedOut) : StatusOf(written, status::kWriteTimedOut);
  });
}

StatusWord CommandChannel::Send(const CardCommand& command) {
  return Use(status::kChannelBusyForCaller, [&] {
    kept_replies_.clear();
    kept_fault_.reset();
    const Result written = Write(command);
    caller_awaits_reply_ = !written;
    return StatusOf(written, status::kSendTimedOut);
  });
}

StatusWord CommandChannel::Receive(CardCommand& reply) {
  return Use(status::kChannelBusyForCaller, [&] {
    caller_awaits_reply_ = false;
    if (!kept_replies_.empty()) {
      reply = kept_replies_.front();
      kept_replies_.pop_front();
      return status::kOk;
    }
    const Result result = kept_fault_ ? std::exchange(kept_fault_, {}) : Read(reply, PatienceFor(kPatienceForCaller));
    if (!result && !framed_ && qxadc::IsFileBlock(reply)) ReadAhead();
    return StatusOf(result, status::kReadTimedOut);
  });
}

StatusWord CommandChannel::StatusOf(Result result, StatusWord timed_out) {
  return result ? timed_out + static_cast<StatusWord>(*result) * status::kStep : status::kOk;
}

CommandChannel::Patience CommandChannel::PatienceFor(Clock::Duration usual) const {
  return is_silent_ ? Patience{kUsualReplyTime, platform::SystemClock()} : Patience{usual, clock_};
}

CommandChannel::Result CommandChannel::Write(const CardCommand& command) {
  // All of a stale reply: its last packet, left behind, would spoil this exchange and so each later one.
  Drain(device_, Pipe::kCommandIn, writer_.BytesPerBlock());
  std::array<std::uint8_t, kFramedBytes> bytes;
  writer_.Pack(std::bit_cast<Block>(command), bytes);
  const Patience patience = PatienceFor(kPatience);
  return Move(Pipe::kCommandOut, std::span(bytes).first(writer_.BytesPerBlock()), patience.Deadline(), patience.clock);
}

CommandChannel::Result CommandChannel::Read(CardCommand& reply, Patience patience) {
  reply.code = static_cast<qxadc::CommandCode>(Command::kNoReply);
  const Clock& clock = patience.clock;
  const Clock::SteadyTime deadline = patience.Deadline();
  Framing reader(framed_);
  std::array<std::uint8_t, kFramedBytes> room;
  const auto bytes = std::span(room).first(reader.BytesPerBlock());
  const Result result = framed_ ? ReadPackets(bytes, deadline, clock) : Move(Pipe::kCommandIn, bytes, deadline, clock);
  if (result) return framed_ && result == Fault::kShort ? Fault::kFailed : result;
  std::span<const std::uint8_t> unread = bytes;
  const Block* const block = reader.Unpack(unread);
  if (!block) return Fault::kFailed;
  reply = std::bit_cast<CardCommand>(*block);
  is_silent_ = false;
  return {};
}

void CommandChannel::ReadAhead() {
  Block block;
  const auto keep = [&] {
    kept_replies_.push_back(std::bit_cast<CardCommand>(block));
    return qxadc::IsFileBlock(kept_replies_.back()) && std::ssize(kept_replies_) < qxadc::kMostRepliesInRun;
  };
  const Clock& clock = platform::SystemClock();
  const auto [outcome, moved] =
      TransferAndWait(device_, Pipe::kCommandIn, block, clock.Now() + kReadAheadTime, clock, closed_.get_token(), keep);
  // A block that has not begun is left to the next read. One that is spoilt must not be passed over.
  if (outcome != Outcome::kCancelled || moved > 0)
    kept_fault_ = ResultOf(Pipe::kCommandIn, outcome, moved == block.size());
}

CommandChannel::Result CommandChannel::ReadPackets(std::span<std::uint8_t> bytes, Clock::SteadyTime deadline,
                                                   const Clock& clock) {
  const auto first = bytes.first(kPacketBytes);
  do {
    if (clock.Now() >= deadline) return Fault::kTimedOut;
    if (const Result result = Move(Pipe::kCommandIn, first, deadline, clock)) return result;
    if (PacketIndex(first) == kPacketsPerBlock - 1) return Fault::kFailed;
  } while (PacketIndex(first) != 0);
  return Move(Pipe::kCommandIn, bytes.subspan(kPacketBytes), deadline, clock);
}

CommandChannel::Result CommandChannel::Move(Pipe pipe, std::span<std::uint8_t> bytes, Clock::SteadyTime deadline,
                                            const Clock& clock) {
  const auto [outcome, moved] = TransferAndWait(device_, pipe, bytes, deadline, clock, closed_.get_token());
  return ResultOf(pipe, outcome, moved == bytes.size());
}

CommandChannel::Result CommandChannel::ResultOf(Pipe pipe, Outcome outcome, bool is_whole) {
  if (outcome == Outcome::kFailed) {
    device_.Reset(pipe);
    return Fault::kFailed;
  }
  if (is_whole) return {};
  return outcome == Outcome::kCancelled ? Fault::kTimedOut : Fault::kShort;
}

}  // namespace qelora::drivers::usb
