#pragma once

#include <string>

#include "drivers/ethlink/client_socket.h"
#include "drivers/ethlink/frames.h"
#include "drivers/link/slot.h"

namespace qelora::drivers::ethlink {

using link::Timeout;
namespace result = link::result;

inline constexpr StatusWord kBadPort = 1024;
inline constexpr StatusWord kNoStreamLinks = 1041;
inline constexpr StatusWord kNoValidReply = result::kTimedOut + 5;

/// Where a module listens for commands.
struct Endpoint {
  std::string address;
  int port = 0;
};

/// How far the ports of the streams lie behind the command port.
struct StreamPorts {
  int adc;
  int dac;
};

/// The link to a module on the network: three connections, a worker for each, and a watchdog.
class EthernetSlot : public link::Slot {
 public:
  StatusWord Open() override;

 protected:
  EthernetSlot(const link::Profile& profile, link::Context context, Endpoint endpoint, StreamPorts ports);

  /// Whether a module with this identity word is of the family.
  virtual bool IsOfFamily(std::uint32_t identity) const = 0;
  /// These have the state locked.
  virtual const char* UsualName(const Info& block) const = 0;
  virtual void AfterIdentification(Info& /*block*/) const {}
  virtual bool TakeAdcFrame(State& state, const AdcFrame& frame);
  virtual bool AcknowledgesDacFrames(const Info& /*block*/) const { return true; }
  virtual bool FinishesDacBatch() const { return false; }

  void AdjustData(const Info& before, Info& block) const override;
  StatusWord StartDac(Timeout t) override;

 private:
  link::LinkSocket& CommandSocket() override { return command_socket_; }
  QByteArray OnWire(const qxadc::CardCommand& request) const override;
  StatusWord QueryState(qxadc::CardCommand& frame, Timeout t) override;
  void BeginRawCommand(qxadc::CommandCode code) override;
  StatusWord SendRaw(const qxadc::CardCommand& frame, Timeout t) override;
  StatusWord ReceiveRaw(qxadc::CardCommand& frame, Timeout t) override;
  void DropDacLink() override { dac_socket_.AbortLink(); }
  bool SendsFile() const override { return sends_file_; }
  void RenewCommandLink() override;

  /// Up to the greeting, within an attempt's limit.
  bool Connect(CClntSocket& socket, int port);

  void ConnectionThread();
  /// Connects, identifies the module and gives it the settings.
  LinkStatus MakeCommandLink(bool is_first);
  /// The module's own words on itself. Some have neither a serial number nor an identity.
  LinkStatus AskForIdentity(bool is_first, ParameterBlock& reply);
  void TakeIdentity(State& state, const ParameterBlock& reply, bool is_first);
  LinkStatus ReadAnswers();
  /// What was due on the last one will not come. It has the state locked.
  void BeginConnection();
  /// When `RenewCommandLink` has ended the connection. False when there is no new one.
  bool ConnectAnew();
  /// Tells an answer from what came for a caller's raw command.
  void Sort(State& state, const qxadc::CardCommand& frame);
  /// Whether the frame is the reply to a raw command whose caller has given up.
  bool IsLateRawReply(const State& state, const qxadc::CardCommand& frame);
  void LinkWatchdogThread();
  /// False when the watchdog has no more to do.
  bool AwaitQuietPeriod();

  void AdcStreamThread();
  void DacStreamThread();
  /// Makes a stream's connection again and again, and has `serve` use each for as long as it lasts.
  void KeepStreamLink(CClntSocket& socket, int port, bool State::*is_up, const std::function<void()>& serve);
  void ReceiveSamples();
  void SendSamples();
  /// False when the connection has ended.
  bool SendDacBatch(std::span<const DacFrame> frames, bool is_acknowledged);

  const Endpoint endpoint_;
  const StreamPorts ports_;
  CClntSocket command_socket_;
  /// Nothing is sent on this one, and while a process has exclusive access no watchdog would notice the module's end.
  CClntSocket adc_socket_{std::chrono::seconds(20)};
  CClntSocket dac_socket_;
  /// Those of the first connection, whatever later replies say.
  std::uint32_t first_serial_ = 0;
  std::uint32_t first_kind_ = 0;
  /// Guarded by the state's lock.
  bool is_wrong_module_ = false;
  std::optional<qxadc::CommandCode> raw_command_;
  bool raw_reply_is_due_ = false;
  std::vector<qxadc::CommandCode> late_raw_replies_;  ///< That are due to earlier raw commands.
  bool raw_replies_have_begun_ = false;
  bool raw_replies_are_cut_ = false;
  bool sends_file_ = false;
};

}  // namespace qelora::drivers::ethlink
