#pragma once

#include <array>
#include <atomic>
#include <bitset>
#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>

#include "platform/job_thread.h"
#include "qxadc/protocol.h"
#include "server/qxhost/dac_watchdog.h"

namespace qelora::qxhost {

/// Names a connection for as long as the host runs.
using UserId = std::uint64_t;
inline constexpr UserId kNobody = 0;

/// A module as its users share it: who started its streams, who has exclusive access, and its place in the table.
/// Any thread may call.
class HostedModule {
 public:
  HostedModule(qxadc::Address address, int serial, std::shared_ptr<qxadc::Module> module, qxadc::ModuleTable& table,
               int place);

  qxadc::Address GetAddress() const { return address_; }
  int Place() const { return place_; }
  /// Whether another user has exclusive access.
  bool Excludes(UserId user) const;
  int RingDescriptor(qxadc::Side side) const { return module_->Buffer(side).Descriptor(); }

  /// Brings the table up to date, and silences a DAC whose keeper is no longer heard of. Does not wait for a request
  /// that is being served. Returns whether a stream runs.
  bool Publish();
  /// Takes the module out of the table for good.
  void Withdraw();

  /// A raw command's reply is awaited in short turns, between which others use the module.
  qxadc::Reply Serve(const qxadc::Request& request, UserId user);
  /// Gives back what a user held, and stops the streams that it started: nobody would clear a played DAC ring. The
  /// digital lines and PWM channels that it has switched on go off, as nobody controls any longer what hangs on them.
  void Forget(UserId user);
  /// Those may stay on: the user ends in order.
  void KeepSwitched(UserId user);
  /// Switches off what any user has switched on, who will not control it while the computer sleeps.
  void SwitchAllOff();
  /// The digital lines among that. Does not wait for a request that is being served.
  std::uint32_t HeldLines() const { return static_cast<std::uint32_t>(held_); }

 private:
  static constexpr std::size_t kLines = 32;
  /// The digital lines, and behind them the PWM channels.
  using SwitchedOn = std::bitset<kLines + qxadc::kPwmChannels>;

  static std::uint32_t LinesOf(const SwitchedOn& outputs);
  SwitchedOn ReadSwitchedOn() const;
  qxadc::Reply ServeInTurn(const qxadc::Request& request, UserId user);
  qxadc::Status Perform(const qxadc::Request& request, UserId user, qxadc::Reply& reply);
  void SetExclusiveUser(UserId user);
  qxadc::Reply ReadUart(int most);
  void NoteSwitching(const SwitchedOn& before, UserId user);
  void NoteOwners(const SwitchedOn& before, UserId user, bool leaves_nothing_on);
  /// What is on, and has been switched so by such a user.
  SwitchedOn Held(const std::function<bool(UserId)>& by = std::identity()) const;
  SwitchedOn HeldBy(UserId user) const;
  std::uint32_t OwnedLines() const;
  qxadc::Status SwitchOff(const SwitchedOn& outputs);
  qxadc::Status PutInfo(const qxadc::DeviceInfoBlock& wanted);
  qxadc::Status Start(qxadc::Side side, UserId user, qxadc::StartMoment& moment);
  qxadc::Status Stop(qxadc::Side side);
  void CutOffDac(const qxadc::DeviceInfoBlock& block);
  void JournalLostBlocks();
  /// Whoever holds what was on when the link was lost could not switch it off meanwhile, and may have turned to another
  /// output.
  qxadc::Status SwitchOffWhatOutlastedLink();
  /// What the device has not confirmed is told to it until it does. An output would stay on or too loud otherwise.
  void RepeatCommands();
  std::atomic<UserId>& Starter(qxadc::Side side) { return starters_[side == qxadc::Side::kAdc ? 0 : 1]; }

  const qxadc::Address address_;
  const int serial_;
  const std::shared_ptr<qxadc::Module> module_;
  qxadc::ModuleTable& table_;
  const int place_;
  const std::uint64_t instance_;

  std::mutex raw_mutex_;  ///< Locked first, by a raw command and for the whole wait for a reply.
  std::timed_mutex request_mutex_;
  std::atomic<UserId> served_user_ = kNobody;  ///< Whose request is under way.
  std::atomic<int> users_to_forget_ = 0;       ///< Whose stops wait for that.
  std::array<std::atomic<UserId>, 2> starters_{};
  std::array<std::atomic<UserId>, SwitchedOn().size()> switchers_{};  ///< By whom each output has been switched on.
  std::atomic<std::uint64_t> held_ = 0;                               ///< What is on and has a user, as `SwitchedOn`.
  /// The program that has switched a line on for as long as it runs, until that one switches it off or ends. When
  /// others switch it off and on, it is on again for that program.
  std::array<std::atomic<UserId>, kLines> owners_{};
  std::atomic<UserId> exclusive_user_ = kNobody;
  std::atomic<std::uint64_t> revision_;

  std::mutex publish_mutex_;
  bool withdrawn_ = false;
  std::uint64_t lost_blocks_ = 0;
  std::uint64_t untold_blocks_ = 0;
  std::chrono::steady_clock::time_point next_report_{};
  std::chrono::steady_clock::time_point next_repetition_{};

  DacWatchdog watchdog_;
  std::atomic<std::uint64_t> dac_starts_ = 0;
  std::array<std::atomic<bool>, 2> stops_due_{};    ///< By `Side`.
  std::atomic<bool> outputs_outlast_link_ = false;  ///< They go off when it is back.
  std::atomic<bool> is_repeating_ = false;
  std::optional<platform::JobThread> errands_;  ///< What publishing must not wait for.
};

}  // namespace qelora::qxhost
