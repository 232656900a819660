// The workers of a Bluetooth slot.

#include <algorithm>

#include "drivers/btlink/bluetooth_slot.h"
#include "platform/bytes.h"

namespace qelora::drivers::btlink {
namespace {

using namespace std::chrono_literals;

constexpr auto kPauseAfterFailedConnect = 2s;
constexpr auto kPauseAfterBreak = 1s;
constexpr auto kPauseBeforeIdentification = 300ms;
constexpr auto kPauseWhenAdcJoins = 30ms;
constexpr auto kPauseAfterDacFrame = 1ms;
/// What fills a module's buffer while its DAC waits for the ADC.
constexpr std::uint32_t kDacFramesWithoutAdc = 20;
/// A DAC that plays more plays in time what is on its way.
constexpr double kFastDacFramesPerS = 20;
constexpr std::uint32_t kDacCounterEnd = 0x7FFFFFFF;

}  // namespace

StatusWord BluetoothSlot::Open() {
  StartWorker([this] { BthConnectionThread(); });
  Await([this](const State& state) { return state.phase != Phase::kNew || first_connection_failed_; });
  if (state_.With([this](const State&) { return first_connection_failed_; })) return kCannotConnect;
  if (!Await([](const State& state) { return state.command_link_up; }, context_.timeouts.Open())) {
    return state_.With([](const State& state) {
      return state.phase == Phase::kClosed ? result::kWorkerEnded | state.link_status : result::kNotIdle;
    });
  }
  EnterPhase(Phase::kInitialising);
  StartWorker([this] { BthDacThread(); });
  return FinishOpening() ? result::kOk : kNoStreams;
}

void BluetoothSlot::DropLink() {
  Announce([this](State& state) {
    BeforeLoss(state.block);
    state.command_link_up = false;
    state.is_reconnecting = state.phase == Phase::kOpen;
  });
  socket_.AbortLink();
}

void BluetoothSlot::BthConnectionThread() {
  const std::stop_callback on_close(Closing(), [this] { socket_.AbortLink(); });
  if (!socket_.Connect(Closing())) {
    Pause(kPauseAfterFailedConnect);
    return state_.Change([this](State&) { first_connection_failed_ = true; });
  }
  EnterPhase(Phase::kConnecting);
  for (bool is_first = true, is_connected = true;; is_connected = socket_.Connect(Closing())) {
    LinkStatus status = is_connected ? IdentifyModule(is_first) : LinkStatus::kNotConnected;
    if (status == LinkStatus::kWorks) {
      is_first = false;
      SortFrames();
      status = LinkStatus::kBroken;
    }
    DropLink();
    socket_.CloseStreams();
    LoseCommandLink(static_cast<StatusWord>(status));
    if (!Pause(is_connected ? kPauseAfterBreak : kPauseAfterFailedConnect)) return;
  }
}

BluetoothSlot::LinkStatus BluetoothSlot::IdentifyModule(bool is_first) {
  const std::jthread limit = LimitAttempt(socket_);
  const ParameterBlock request = state_.With([&](State& state) {
    if (is_first) state.block = {};
    return BuildInformationRequest(state);
  });
  Pause(kPauseBeforeIdentification);
  BthFrame frame;
  // Answers carry no code, and these are to what was asked on an earlier connection.
  while (socket_.HasInput()) {
    if (!socket_.ReceiveFrame(frame)) return LinkStatus::kIdentificationNotSent;
  }
  if (!socket_.SendBytes(platform::BytesOf(request))) return LinkStatus::kIdentificationNotSent;
  if (!ReadAnswer(frame)) return LinkStatus::kIdentificationNotAnswered;
  state_.With([&](State& state) { Identify(state, std::bit_cast<ParameterBlock>(frame), is_first); });
  for (const qxadc::CardCommand& command : FirstCommands()) {
    if (!socket_.SendBytes(platform::BytesOf(command))) return LinkStatus::kSettingsNotSent;
    if (!ReadAnswer(frame)) return LinkStatus::kSettingsNotAnswered;
  }
  Announce([&](State& state) {
    state.answer = std::bit_cast<qxadc::CardCommand>(frame);
    state.command_link_up = state.adc_link_up = state.dac_link_up = true;
    NoteStopped(state);
    raw_answer_is_late_ = false;
    dac_frames_sent_ = 0;
    AfterIdentification(state);
  });
  LeaveStop();
  return LinkStatus::kWorks;
}

bool BluetoothSlot::ReadAnswer(BthFrame& frame) {
  while (socket_.ReceiveFrame(frame)) {
    if (frame.LooksLikeAnswer()) return true;
  }
  return false;
}

void BluetoothSlot::SortFrames() {
  for (BthFrame frame; socket_.ReceiveFrame(frame);) {
    if (state_.With([&](State& state) { return Sort(state, frame); })) state_.Change([](State&) {});
  }
}

bool BluetoothSlot::Sort(State& state, const BthFrame& frame) {
  const auto command = std::bit_cast<qxadc::CardCommand>(frame);
  // One sample frame in a stream may look like an answer, so none is taken for one unless it is awaited.
  if (state.answers_due > 0 && frame.LooksLikeAnswer()) {
    if (std::exchange(raw_answer_is_late_, false)) raw_answer_ = command;
    TakeAnswer(state, command);
    return true;
  }
  const bool is_of_stream =
      !IsAdcIdle(state) || (state.block.adc_running && frame.LooksLikeSamples() && !frame.LooksLikeAnswer());
  if (!ExchangesRawFrames(state) || state.answers_due > 0 || is_of_stream) return TakeStreamFrame(state, frame);
  if (!HasRoomForRawFrame(state)) socket_.AbortLink();
  state.raw_frames.push_back(command);
  return true;
}

bool BluetoothSlot::TakeStreamFrame(State& state, const BthFrame& frame) {
  if (!state.block.adc_running || !IsAdcIdle(state)) return Drain(state, frame == BthFrame{});
  if (frame.LooksLikeSamples()) {
    const std::uint64_t before = state.adc_writer.Progress();
    KeepAdcFrame(state, frame.number, frame.words);
    const std::uint64_t after = state.adc_writer.Progress();
    adc_frames_beside_dac_ += after < before ? 1 : after - before;
    return state.block.dac_running;
  } else if (frame == BthFrame{} || state.answers_due == 0) {
    // The run has ended, or has lost its order: what follows its zero frame is a new one, which begins with the
    // first input wherever the ring stands.
    if (state.adc_writer.Progress() != 0) ++state.block.change_counter;
    state.adc_writer = RingWriter(profile_.gaps, state.adc_writer);
    if (frame != BthFrame{}) state.frames_to_drain = profile_.drained_frames;
  }
  return false;
}

void BluetoothSlot::BthDacThread() {
  while (Await([](State& state) { return state.dac_is_sending = state.block.dac_running; })) {
    SendSamples();
    state_.Change([](State& state) { state.dac_is_sending = false; });
  }
}

double BluetoothSlot::DacFramesDue(const State& state) const {
  const Info& block = state.block;
  const double dac_frames_per_s = block.dac_rate_hz * std::max<int>(block.dac_channel_count, 1) / block.dac_block_words;
  if (dac_frames_per_s > kFastDacFramesPerS) return kDacCounterEnd;
  const double adc_frame_s = block.adc_block_words / (block.adc_rate_hz * std::max<int>(block.adc_channel_count, 1));
  // Both converters have one clock, and the ADC tells it a frame late.
  return kDacFramesWithoutAdc + static_cast<double>(adc_frames_beside_dac_ + 1) * adc_frame_s * dac_frames_per_s;
}

void BluetoothSlot::SendSamples() {
  enum class Step { kEnd, kAdcJoins, kSend };
  Step step = Step::kEnd;
  bool is_with_adc = false;
  DacFrame frame;
  const auto has_step = [&](State& state) {
    step = Step::kEnd;
    if (!state.block.dac_running) return true;
    const bool adc_runs = state.block.adc_running && !adc_start_is_pending_;
    if (!adc_runs && dac_frames_sent_ > kDacFramesWithoutAdc) dac_frames_sent_ = 0;
    const bool has_enough =
        adc_runs ? dac_frames_sent_ >= DacFramesDue(state) : dac_frames_sent_ == kDacFramesWithoutAdc;
    if (has_enough || state.answers_due > 0 || state.is_reconnecting) return false;
    const bool was_with_adc = std::exchange(is_with_adc, adc_runs);
    step = adc_runs && !was_with_adc ? Step::kAdcJoins : Step::kSend;
    if (step == Step::kSend) {
      TakeDacFrame(state, frame.words);
      frame.sequence = static_cast<std::uint16_t>(++dac_frames_sent_);
      dac_frames_sent_ %= kDacCounterEnd;
    }
    return true;
  };
  while (Await(has_step) && step != Step::kEnd) {
    // A failure ends the connection, and that stops the DAC.
    if (step == Step::kSend) socket_.SendBytes(platform::BytesOf(frame));
    Pause(step == Step::kSend ? kPauseAfterDacFrame : kPauseWhenAdcJoins);
  }
}

}  // namespace qelora::drivers::btlink
