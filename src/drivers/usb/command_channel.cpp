#include "drivers/usb/command_channel.h"

#include <cstring>
#include <utility>
#include <vector>

#include "drivers/common/parameter_block.h"
#include "drivers/common/raw_replies.h"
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
/// A file that nobody wants any more ends only with the next command.
constexpr auto kLongestDraining = 20ms;
constexpr auto kUsualReplyTime = 100ms;
/// For the answer, once the module has said something else.
constexpr auto kPatienceBehindOther = 1s;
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

CommandChannel::CommandChannel(Device& device, const Clock& clock, std::function<void()> on_speaking_again)
    : device_(device),
      clock_(clock),
      framed_(!device.IsHighSpeed()),
      last_use_(clock.Now()),
      on_speaking_again_(std::move(on_speaking_again)),
      writer_(framed_) {}

template <typename Work>
StatusWord CommandChannel::Use(StatusWord late, Work work) {
  const Clock::SteadyTime deadline = clock_.Now() + kPatience;
  std::unique_lock lock(mutex_, std::defer_lock);
  while (!lock.try_lock_for(kLookForTurn)) {
    if (clock_.Now() >= deadline) return late;
  }
  std::unique_lock waits_lock(waits_mutex_);
  if (!is_closed_) waits_ = std::stop_source();
  began_at_ = clock_.Now();
  waits_lock.unlock();
  const StatusWord code = work();
  last_use_ = clock_.Now();
  return code;
}

void CommandChannel::Close() {
  const std::scoped_lock lock(waits_mutex_);
  is_closed_ = true;
  waits_.request_stop();
}

void CommandChannel::GiveUpAnswer() {
  const std::scoped_lock lock(waits_mutex_);
  if (clock_.Now() >= began_at_ + kUsualAnswerTime) waits_.request_stop();
}

StatusWord CommandChannel::Exchange(CardCommand& command) {
  return Use(status::kChannelBusy, [&] {
    CardCommand awaited;
    const bool waits = std::exchange(reply_may_be_prompt_, false) && caller_awaits_reply_;
    if (waits && !ReadForCaller(awaited, {kUsualReplyTime, platform::SystemClock()})) {
      kept_replies_.push_back(awaited);
      caller_awaits_reply_ = false;
    }
    own_command_ = command.code;
    const Result written = Write(command);
    if (written == Fault::kTimedOut) is_silent_ = true;
    if (written && written != Fault::kShort) return StatusOf(written, status::kWriteTimedOut);
    const Result read = ReadAnswer(command, PatienceFor(kPatience));
    if (read == Fault::kTimedOut) is_silent_ = true;
    if (read) return StatusOf(read, status::kReadTimedOut);
    return command.code == qxadc::CommandCode::kRefused ? status::kRefused : StatusOf(written, status::kWriteTimedOut);
  });
}

StatusWord CommandChannel::Send(const CardCommand& command) {
  return Use(status::kChannelBusyForCaller, [&] {
    kept_replies_.clear();
    kept_fault_.reset();
    caller_awaits_reply_ = false;
    callers_command_ = command.code;
    const Result written = Write(command);
    caller_awaits_reply_ = reply_may_be_prompt_ = !written && !RawReplies(command).AreComplete();
    return StatusOf(written, status::kSendTimedOut);
  });
}

std::chrono::milliseconds CommandChannel::ReplyTime() const {
  return std::chrono::floor<std::chrono::milliseconds>(PatienceFor(kPatienceForCaller).time);
}

StatusWord CommandChannel::Receive(CardCommand& reply, std::chrono::milliseconds patience) {
  return Use(status::kChannelBusyForCaller, [&] {
    reply_may_be_prompt_ = false;
    if (!kept_replies_.empty()) {
      reply = kept_replies_.front();
      kept_replies_.pop_front();
      return status::kOk;
    }
    const bool asks_again = patience.count() > 0;
    const Patience longest = asks_again ? Patience{patience, platform::SystemClock()} : PatienceFor(kPatienceForCaller);
    const Result result = kept_fault_ ? std::exchange(kept_fault_, {}) : ReadForCaller(reply, longest);
    caller_awaits_reply_ &= asks_again && result == Fault::kTimedOut;
    if (!result && !framed_ && qxadc::IsFileBlock(reply)) ReadAhead();
    return StatusOf(result, status::kReadTimedOut);
  });
}

StatusWord CommandChannel::StatusOf(Result result, StatusWord timed_out) {
  if (result == Fault::kSpoilt) result = Fault::kFailed;
  return result ? timed_out + static_cast<StatusWord>(*result) * status::kStep : status::kOk;
}

CommandChannel::Patience CommandChannel::PatienceFor(Clock::Duration usual) const {
  return is_silent_ ? Patience{kUsualReplyTime, platform::SystemClock()} : Patience{usual, clock_};
}

CommandChannel::Result CommandChannel::Write(const CardCommand& command) {
  ForgetStaleReplies();
  std::array<std::uint8_t, kFramedBytes> bytes;
  writer_.Pack(std::bit_cast<Block>(command), bytes);
  const Patience patience = PatienceFor(kPatience);
  if (StartsAdc(command)) adc_told_at_ = clock_.Now();
  return Move(Pipe::kCommandOut, std::span(bytes).first(writer_.BytesPerBlock()), patience.Deadline(), patience.clock);
}

void CommandChannel::ForgetStaleReplies() {
  const Clock& clock = platform::SystemClock();
  const Clock::SteadyTime end = clock.Now() + kLongestDraining;
  Framing reader(framed_);
  CardCommand stale;
  while (clock.Now() < end) {
    const Result result = Read(stale, reader, clock.Now() + kDrainTime, clock);
    if (result == Fault::kTimedOut || result == Fault::kFailed) return;
    if (result) continue;
    if (const auto due = answers_due_.find(stale.code); due != answers_due_.end() && due->second > 0) --due->second;
    KeepIfAwaited(stale);
  }
}

CommandChannel::Result CommandChannel::ReadAnswer(CardCommand& command, Patience patience) {
  const qxadc::CommandCode code = std::exchange(command.code, qxadc::CommandCode::kRefused);
  const Patience usual{kUsualReplyTime, platform::SystemClock()};
  const Clock::SteadyTime latest = patience.Deadline();
  Clock::SteadyTime deadline = latest;
  Framing reader(framed_);
  bool is_refused = false;
  for (CardCommand reply;;) {
    const Result result = Read(reply, reader, deadline, patience.clock);
    if (result == Fault::kTimedOut && is_refused) return {};
    if (result == Fault::kTimedOut || result == Fault::kFailed) {
      if (result == Fault::kTimedOut) ++answers_due_[code];
      return result;
    }
    if (result == Fault::kSpoilt || reply.code != code) {
      deadline = std::min<Clock::SteadyTime>(latest, patience.clock.Now() + kPatienceBehindOther);
      if (result) continue;
      // A refusal does not tell of what. While a caller awaits a reply, that is the older command.
      const bool refuses = reply.code == qxadc::CommandCode::kRefused;
      if (refuses && !caller_awaits_reply_) return {};
      is_refused |= refuses;
      KeepIfAwaited(reply);
      continue;
    }
    if (result) {  // The whole one may follow a piece of it.
      command.code = code;
      return ReadAnswer(command, usual) ? Fault::kShort : Result();
    }
    command = reply;
    // This may be an answer that was given up, with the new one behind it.
    int older = std::exchange(answers_due_, {})[code];
    for (const auto end = usual.Deadline(); older > 0 && !Read(reply, reader, end, usual.clock);) {
      if (reply.code != code) {
        KeepIfAwaited(reply);
        continue;
      }
      command = reply;
      --older;
    }
    return {};
  }
}

CommandChannel::Result CommandChannel::ReadForCaller(CardCommand& reply, Patience patience) {
  const Clock::SteadyTime deadline = patience.Deadline();
  Framing reader(framed_);
  Result result;
  do {
    result = Read(reply, reader, deadline, patience.clock);
  } while ((!result || result == Fault::kShort) && !IsForCaller(reply));
  // As in `ReadAnswer`. A block of a file that is cut has no second copy.
  if (const CardCommand part = reply; result == Fault::kShort && part.code != qxadc::CommandCode::kFileDataReply) {
    const Clock& clock = platform::SystemClock();
    if (!Read(reply, reader, clock.Now() + kUsualReplyTime, clock) && reply.code == part.code) result = {};
  }
  if (result) reply.code = qxadc::CommandCode::kRefused;
  return result;
}

bool CommandChannel::IsForCaller(const CardCommand& reply) const {
  using enum qxadc::CommandCode;
  if (!callers_command_ || reply.code == *callers_command_) return true;
  return reply.code != own_command_ && (reply.code != kFileDataReply || *callers_command_ == kReadFile);
}

void CommandChannel::KeepIfAwaited(const CardCommand& reply) {
  if (!caller_awaits_reply_) return;
  if (reply.code != callers_command_ && reply.code != qxadc::CommandCode::kRefused) return;
  kept_replies_.push_back(reply);
  caller_awaits_reply_ = false;
}

CommandChannel::Result CommandChannel::Read(CardCommand& reply, Framing& reader, Clock::SteadyTime deadline,
                                            const Clock& clock) {
  const Clock& system = platform::SystemClock();
  std::array<std::uint8_t, kFramedBytes> room;
  while (reader.IsInBlock() || clock.Now() < deadline) {
    const auto bytes = std::span(room).first(reader.BytesToRead());
    std::ranges::fill(bytes, 0xFF);
    // What has begun is read to its end, or its last packets would spoil the next read.
    const Result result = reader.IsInBlock() ? Move(Pipe::kCommandIn, bytes, system.Now() + kUsualReplyTime, system)
                                             : Move(Pipe::kCommandIn, bytes, deadline, clock);
    if (result == Fault::kShort && !framed_) std::memcpy(&reply.code, bytes.data(), sizeof reply.code);
    if (result) return framed_ && result == Fault::kShort ? Fault::kSpoilt : result;
    std::span<const std::uint8_t> unread = bytes;
    if (const Block* const block = reader.Unpack(unread)) {
      reply = std::bit_cast<CardCommand>(*block);
      if (is_silent_.exchange(false)) on_speaking_again_();
      return {};
    }
    if (bytes.size() == kPacketBytes && PacketIndex(bytes) == kPacketsPerBlock - 1) return Fault::kSpoilt;
  }
  return Fault::kTimedOut;
}

void CommandChannel::ReadAhead() {
  Block block;
  const auto keep = [&] {
    kept_replies_.push_back(std::bit_cast<CardCommand>(block));
    return qxadc::IsFileBlock(kept_replies_.back()) && std::ssize(kept_replies_) < qxadc::kMostRepliesInRun;
  };
  const Clock& clock = platform::SystemClock();
  const auto [outcome, moved] =
      TransferAndWait(device_, Pipe::kCommandIn, block, clock.Now() + kReadAheadTime, clock, waits_.get_token(), keep);
  // A block that has not begun is left to the next read. One that is spoilt must not be passed over.
  if (outcome != Outcome::kCancelled || moved > 0)
    kept_fault_ = ResultOf(Pipe::kCommandIn, outcome, moved == block.size());
}

CommandChannel::Result CommandChannel::Move(Pipe pipe, std::span<std::uint8_t> bytes, Clock::SteadyTime deadline,
                                            const Clock& clock) {
  const auto [outcome, moved] = TransferAndWait(device_, pipe, bytes, deadline, clock, waits_.get_token());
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
