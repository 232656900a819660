// The command connection of an Ethernet slot, and its watchdog.

#include <algorithm>
#include <cstdio>

#include "drivers/common/raw_replies.h"
#include "drivers/ethlink/ethernet_slot.h"
#include "platform/bytes.h"
#include "qxadc/field_text.h"
#include "qxadc/file_blocks.h"

namespace qelora::drivers::ethlink {
namespace {

using namespace std::chrono_literals;
using qxadc::CardCommand;

constexpr auto kPauseAfterFailure = 4s;
constexpr auto kPauseAfterConnecting = 2s;
constexpr auto kShortestQuietPeriod = 2s;
constexpr int kQueriesForValidReply = 4;
constexpr auto kPauseWhileItStartsUp = 1s;

/// What `GetReady` shows of an identity word: the codes below 14 and from 256 on mean other things.
int IdentityError(std::uint32_t identity) {
  return identity == 0 || identity >= qxadc::kLinkNoSuchSlot ? 0 : std::max<int>(identity, qxadc::kLinkWrongIdentity);
}

}  // namespace

EthernetSlot::EthernetSlot(const link::Profile& profile, link::Context context, Endpoint endpoint, StreamPorts ports)
    : Slot(profile, std::move(context)), endpoint_(std::move(endpoint)), ports_(ports) {
  state_.With([](State& state) { state.phase = Phase::kConnecting; });
}

StatusWord EthernetSlot::Open() {
  StartWorker([this] { ConnectionThread(); });
  const bool has_outcome =
      Await([this](const State& state) { return state.command_link_up || is_wrong_module_; }, context_.timeouts.Open());
  const StatusWord failure = state_.With([&](const State& state) {
    if (is_wrong_module_ || state.phase == Phase::kClosed) return result::kWorkerEnded + state.link_status;
    return has_outcome ? result::kOk : result::kNoAnswer;
  });
  if (failure != 0) return failure;

  EnterPhase(Phase::kInitialising);
  StartWorker([this] { AdcStreamThread(); });
  StartWorker([this] { DacStreamThread(); });
  if (!FinishOpening()) return kNoStreamLinks;
  StartWorker([this] { LinkWatchdogThread(); });
  return result::kOk;
}

bool EthernetSlot::Connect(CClntSocket& socket, int port) {
  const std::jthread limit = LimitAttempt(socket);
  return socket.ConnectClient(port, endpoint_.address, Closing()) && socket.ReadGreeting() == LinkStatus::kWorks;
}

void EthernetSlot::ConnectionThread() {
  const std::stop_callback on_close(Closing(), [this] { command_socket_.AbortLink(); });
  bool is_first = true;
  do {
    LinkStatus status = MakeCommandLink(is_first);
    if (status == LinkStatus::kWorks) {
      is_first = false;
      Announce([this](State& state) {
        state.command_link_up = true;
        BeginConnection();
        NoteStopped(state);
      });
      LeaveStop();
      do {
        status = ReadAnswers();
      } while (ConnectAnew());
    }
    command_socket_.CloseStreams();
    LoseCommandLink(static_cast<StatusWord>(status));
    adc_socket_.AbortLink();
    dac_socket_.AbortLink();
    if (status == LinkStatus::kWrongIdentity) return state_.Change([this](State&) { is_wrong_module_ = true; });
  } while (Pause(kPauseAfterFailure));
}

LinkStatus EthernetSlot::MakeCommandLink(bool is_first) {
  const std::jthread limit = LimitAttempt(command_socket_);
  if (!command_socket_.ConnectClient(endpoint_.port, endpoint_.address, Closing())) return LinkStatus::kNotConnected;
  Pause(kPauseAfterConnecting);
  if (const LinkStatus status = command_socket_.ReadGreeting(); status != LinkStatus::kWorks) return status;

  ParameterBlock reply;
  if (const LinkStatus status = AskForIdentity(is_first, reply); status != LinkStatus::kWorks) return status;
  if (!IsOfFamily(reply.kind)) {
    const int error = IdentityError(reply.kind);
    state_.With([=](State& state) { state.identity_error = error; });
    // On a later connection it may be the known module, which is still starting up.
    return is_first || error > 0 ? LinkStatus::kWrongIdentity : LinkStatus::kIdentificationNotAnswered;
  }
  // Whoever holds the link goes by the serial number, the inputs and the calibration of the first.
  const auto is_anothers = [](std::uint32_t told, std::uint32_t known) { return told != 0 && told != known; };
  if (!is_first && (is_anothers(reply.serial, first_serial_) || is_anothers(reply.kind, first_kind_))) {
    state_.With([this](State& state) { state.identity_error = context_.type; });
    return LinkStatus::kWrongIdentity;
  }
  if (!is_first && (reply.serial != first_serial_ || reply.kind != first_kind_)) {
    return LinkStatus::kIdentificationNotAnswered;
  }

  state_.Change([&](State& state) { TakeIdentity(state, reply, is_first); });
  for (const CardCommand& command : FirstCommands()) {
    CommandFrame frame{command};
    if (!command_socket_.SendBytes(platform::BytesOf(frame))) return LinkStatus::kSettingsNotSent;
    if (!command_socket_.ReceiveFrame(frame)) return LinkStatus::kSettingsNotAnswered;
  }
  return LinkStatus::kWorks;
}

LinkStatus EthernetSlot::AskForIdentity(bool is_first, ParameterBlock& reply) {
  const CommandFrame request{AsCommand(state_.With([&](State& state) {
    if (is_first) state.block = {};
    return BuildInformationRequest(state);
  }))};
  for (int query = 1;; ++query) {
    if (!command_socket_.SendBytes(platform::BytesOf(request))) return LinkStatus::kIdentificationNotSent;
    CommandFrame frame;
    do {  // The module may still be answering what it was asked on an earlier connection.
      if (!command_socket_.ReceiveFrame(frame)) return LinkStatus::kIdentificationNotAnswered;
    } while (CodeOf(frame.command) != Command::kQueryState);
    reply = AsParameters(frame.command);
    // One that is starting up tells neither these nor its calibration.
    if (reply.serial != 0 || reply.kind != 0 || query == kQueriesForValidReply) return LinkStatus::kWorks;
    Pause(kPauseWhileItStartsUp);
  }
}

void EthernetSlot::TakeIdentity(State& state, const ParameterBlock& reply, bool is_first) {
  first_serial_ = reply.serial;
  first_kind_ = reply.kind;
  Info& block = state.block;
  block.count_word = CountWordOf(reply);
  Identify(state, reply, is_first);
  std::copy_n(reply.device_text, sizeof block.device_text - 1, block.device_text);
  const std::string name = qxadc::TextOf(reply.name);
  const bool has_own = block.count_word >= 2 && name.size() >= 2 && name.size() < sizeof reply.name;
  std::snprintf(block.name, sizeof block.name, "%s", has_own ? name.c_str() : UsualName(block));
  AfterIdentification(block);
}

LinkStatus EthernetSlot::ReadAnswers() {
  const auto has_room_again = [this](const State& state) {
    return state.answers_due > 0 || raw_replies_are_cut_ || state.raw_frames.size() <= kMostRawFrames / 2;
  };
  for (CommandFrame frame; command_socket_.ReceiveFrame(frame);) {
    const bool has_room = state_.Change([&](State& state) {
      Sort(state, frame.command);
      return HasRoomForRawFrame(state);
    });
    // What is not read holds the module back.
    if (!has_room) Await(has_room_again);
  }
  return LinkStatus::kAnswerCutShort;
}

void EthernetSlot::RenewCommandLink() {
  const bool is_up = state_.Change([this](State& state) {
    raw_replies_are_cut_ = true;
    return state.renews_command_link = state.command_link_up;
  });
  if (!is_up) return;
  command_socket_.AbortLink();
  state_.Await([](const State& state) { return !state.renews_command_link; }, platform::kNoDeadline);
}

bool EthernetSlot::ConnectAnew() {
  const bool is_asked = state_.With([](const State& state) { return state.renews_command_link; });
  if (!is_asked || !command_socket_.ConnectAnew(endpoint_.port, endpoint_.address, context_.clock, Closing())) {
    return false;
  }
  state_.Change([this](State& state) {
    state.renews_command_link = false;
    BeginConnection();
  });
  return true;
}

void EthernetSlot::BeginConnection() {
  sends_file_ = raw_reply_is_due_ = false;
  late_raw_replies_.clear();
}

bool EthernetSlot::IsLateRawReply(const State& state, const CardCommand& frame) {
  const auto late = std::ranges::find(late_raw_replies_, frame.code);
  if (late == late_raw_replies_.end() || (state.answers_due > 0 && frame.code == state.awaited_code)) return false;
  late_raw_replies_.erase(late);
  // A module may also have left the earlier command out. Then this was the later one's, and no more will come.
  if (frame.code == raw_command_) raw_reply_is_due_ = false;
  return true;
}

void EthernetSlot::Sort(State& state, const CardCommand& frame) {
  using enum qxadc::CommandCode;
  sends_file_ = qxadc::IsFileBlock(frame);
  if (IsLateRawReply(state, frame)) return;
  const bool is_of_file = frame.code == kFileDataReply || (frame.code == kCloseFile && raw_command_ != kCloseFile);
  // A card's files and its directory come in many frames, in which an answer of ours may fall. The one reply to any
  // other raw command may be late.
  const bool is_for_caller =
      is_of_file || frame.code == kListCard ||
      (!raw_replies_have_begun_ && frame.code == raw_command_ && frame.code != state.awaited_code);
  if (state.answers_due > 0 && !is_for_caller) return TakeAnswer(state, frame);
  state.last_answer = context_.clock.Now();
  // No file begins with its bytes: these are of one that was given up.
  if (is_of_file && !raw_replies_have_begun_) return;
  raw_replies_have_begun_ = true;
  raw_reply_is_due_ = false;
  // With a frame missing, the rest is of no use.
  raw_replies_are_cut_ |= !HasRoomForRawFrame(state);
  if (!raw_replies_are_cut_) state.raw_frames.push_back(frame);
}

QByteArray EthernetSlot::OnWire(const CardCommand& request) const {
  return platform::BytesOf(CommandFrame{request}).toByteArray();
}

StatusWord EthernetSlot::QueryState(CardCommand& frame, Timeout t) {
  const CardCommand request = frame;
  for (int query = 0; query < kQueriesForValidReply; ++query) {
    frame = request;
    if (const StatusWord code = ResultOf(Exchange(frame, t))) return code;
    if (CodeOf(frame) == Command::kQueryState && IsOfFamily(AsParameters(frame).kind)) return result::kOk;
  }
  return kNoValidReply;
}

void EthernetSlot::BeginRawCommand(qxadc::CommandCode code) {
  if (state_.With([this](const State&) { return sends_file_; })) EndFile();
  state_.Change([&](State& state) {
    state.raw_frames.clear();
    // The frames of a directory cannot be told from those of the next.
    if (raw_reply_is_due_ && raw_command_ != qxadc::CommandCode::kListCard) late_raw_replies_.push_back(*raw_command_);
    raw_command_ = code;
    raw_reply_is_due_ = !RawReplies(CardCommand{.code = code}).AreComplete();
    raw_replies_have_begun_ = raw_replies_are_cut_ = false;
  });
}

StatusWord EthernetSlot::SendRaw(const CardCommand& frame, Timeout t) {
  if (!Await([](const State& state) { return state.answers_due == 0; }, t)) return result::kNotIdle;
  return SendFrame(frame, t) ? result::kOk : result::kNoAnswer;
}

StatusWord EthernetSlot::ReceiveRaw(CardCommand& frame, Timeout t) {
  return TakeRawFrame(frame, t);
}

void EthernetSlot::AdjustData(const Info&, Info& block) const {
  ++block.change_counter;
}

void EthernetSlot::LinkWatchdogThread() {
  while (AwaitQuietPeriod()) {
    Info unused{};
    // While the link is down this fails at once, which ends an attempt that hangs.
    if (!LeavesModuleAlone() && GetInfo({}, unused) != 0 && !HasClosed()) command_socket_.AbortLink();
  }
}

bool EthernetSlot::AwaitQuietPeriod() {
  const platform::Clock& clock = context_.clock;
  const auto period = [this](bool is_up) -> platform::Clock::Duration {
    const Timeout time = is_up ? 4 * context_.timeouts.Command() : context_.timeouts.Open();
    return std::max(std::chrono::floor<std::chrono::seconds>(time), kShortestQuietPeriod);
  };
  bool was_up = state_.With([](const State& state) { return state.command_link_up; });
  for (auto end = clock.Now() + period(was_up);;) {
    bool has_ended = false;
    const auto has_news = [&](const State& state) {
      has_ended = is_wrong_module_ || state.phase == Phase::kClosed;
      if (was_up) end = std::max(end, state.last_answer + period(true));
      return has_ended || state.command_link_up != was_up;
    };
    if (state_.Await(has_news, end)) {
      if (has_ended) return false;
      was_up = !was_up;
      end = clock.Now() + (was_up ? period(true) : period(false) / 2);
    } else if (clock.Now() >= end) {
      return true;
    }
  }
}

}  // namespace qelora::drivers::ethlink
