#pragma once

#include <atomic>
#include <deque>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <stop_token>

#include "drivers/usb/blocks.h"
#include "drivers/usb/device.h"
#include "drivers/usb/status_words.h"
#include "platform/clock.h"

namespace qelora::drivers::usb {

/// Reads and forgets what an IN pipe holds from earlier, for a millisecond at most.
void Drain(Device& device, Pipe pipe, std::size_t bytes);

/// Commands to a module and its replies, one at a time. Any thread may call. What a module says late, twice or in part
/// is no answer to another command, so a reply has to carry the code of its own.
///
/// A module that has let the driver's own wait run out is silent until its next sound reply. Meanwhile all waits are
/// short: whoever asks may have other modules, whose samples are lost while this one holds it up.
class CommandChannel {
 public:
  /// Calls `on_speaking_again` at the end of each silence.
  CommandChannel(Device& device, const platform::Clock& clock, std::function<void()> on_speaking_again);

  /// The reply takes the command's place. When none comes, only the code changes, to `Command::kNoReply`.
  StatusWord Exchange(qxadc::CardCommand& command);

  /// A caller's own exchange, in two halves. One of the driver's may come between them, and keeps the reply for it.
  StatusWord Send(const qxadc::CardCommand& command);
  /// A `patience` of 0 is `ReplyTime`.
  StatusWord Receive(qxadc::CardCommand& reply, std::chrono::milliseconds patience = {});
  std::chrono::milliseconds ReplyTime() const;

  bool IsSilent() const { return is_silent_; }
  void ForgetSilence() { is_silent_ = false; }
  platform::Clock::SteadyTime LastUse() const { return last_use_; }
  platform::Clock::SteadyTime AdcToldAt() const { return adc_told_at_; }
  /// Ends the waits, those to come too.
  void Close();
  /// Ends those of an exchange that takes unusually long.
  void GiveUpAnswer();

 private:
  /// In the order of their status words. Behind a `kSpoilt` one, which counts as failed, a sound reply may follow.
  enum class Fault { kTimedOut, kFailed, kShort, kSpoilt };
  using Result = std::optional<Fault>;

  /// How long a transfer may take, and by which clock.
  struct Patience {
    platform::Clock::Duration time;
    const platform::Clock& clock;

    platform::Clock::SteadyTime Deadline() const { return clock.Now() + time; }
  };

  static StatusWord StatusOf(Result result, StatusWord timed_out);
  Patience PatienceFor(platform::Clock::Duration usual) const;
  /// Does `work` once the channel is free, or returns `late`.
  template <typename Work>
  StatusWord Use(StatusWord late, Work work);

  Result Write(const qxadc::CardCommand& command);
  void ForgetStaleReplies();
  /// The answer takes the command's place.
  Result ReadAnswer(qxadc::CardCommand& command, Patience patience);
  Result ReadForCaller(qxadc::CardCommand& reply, Patience patience);
  bool IsForCaller(const qxadc::CardCommand& reply) const;
  /// Among the driver's own replies, or what is left of earlier ones: keeps the one that the caller still awaits.
  void KeepIfAwaited(const qxadc::CardCommand& reply);
  /// The next reply, whatever it answers. Of one that is short only the code counts.
  Result Read(qxadc::CardCommand& reply, Framing& reader, platform::Clock::SteadyTime deadline,
              const platform::Clock& clock);
  /// Keeps the further blocks of a card's file, as far as they come promptly, and the reply that ends them.
  void ReadAhead();
  Result ResultOf(Pipe pipe, Outcome outcome, bool is_whole);
  Result Move(Pipe pipe, std::span<std::uint8_t> bytes, platform::Clock::SteadyTime deadline,
              const platform::Clock& clock);

  Device& device_;
  const platform::Clock& clock_;
  const bool framed_;
  std::mutex waits_mutex_;
  std::stop_source waits_;  ///< Of the exchange under way.
  platform::Clock::SteadyTime began_at_;
  bool is_closed_ = false;
  std::atomic<platform::Clock::SteadyTime> last_use_;
  std::atomic<platform::Clock::SteadyTime> adc_told_at_;
  std::atomic<bool> is_silent_ = false;
  const std::function<void()> on_speaking_again_;

  std::timed_mutex mutex_;
  Framing writer_;
  std::optional<qxadc::CommandCode> own_command_;
  std::map<qxadc::CommandCode, int> answers_due_;  ///< That have been given up and may yet come.
  std::optional<qxadc::CommandCode> callers_command_;
  bool caller_awaits_reply_ = false;
  bool reply_may_be_prompt_ = false;  ///< Nobody has waited for that one yet.
  std::deque<qxadc::CardCommand> kept_replies_;
  Result kept_fault_;  ///< What came after those.
};

}  // namespace qelora::drivers::usb
