// The two stream connections of an Ethernet slot.

#include <algorithm>
#include <array>
#include <cstring>

#include "drivers/common/block_fields.h"
#include "drivers/ethlink/ethernet_slot.h"
#include "platform/bytes.h"

namespace qelora::drivers::ethlink {
namespace {

constexpr std::chrono::seconds kPauseBeforeStreamLink{1};
constexpr std::size_t kMostFramesAtOnce = 64;
/// Where no acknowledgements pace the DAC, the system would otherwise take more than a whole ring ahead.
constexpr int kDacSendBufferBytes = 16 * 1024;

bool IsZeroFrame(const AdcFrame& frame) {
  return std::ranges::all_of(platform::BytesOf(frame), [](char byte) { return byte == 0; });
}

}  // namespace

StatusWord EthernetSlot::StartDac(Timeout t) {
  return Block().dac_channel_count == 0 ? result::kNothingToStart : Slot::StartDac(t);
}

void EthernetSlot::AdcStreamThread() {
  KeepStreamLink(adc_socket_, endpoint_.port + ports_.adc, &State::adc_link_up, [this] {
    ReceiveSamples();
    state_.With([this](State& state) {
      // What is sampled until the next connection is lost, so the rest would stand at a false time.
      state.block.adc_running = 0;
      state.frames_to_drain = 0;
      // Nobody gets the rest of a file now, and the end of the command link may stand behind it.
      raw_replies_are_cut_ = true;
    });
  });
}

void EthernetSlot::DacStreamThread() {
  KeepStreamLink(dac_socket_, endpoint_.port + ports_.dac, &State::dac_link_up, [this] {
    dac_socket_.LimitSendBuffer(kDacSendBufferBytes);
    SendSamples();
    state_.With([](State& state) { state.dac_is_sending = false; });
  });
}

void EthernetSlot::KeepStreamLink(CClntSocket& socket, int port, bool State::*is_up,
                                  const std::function<void()>& serve) {
  const std::stop_callback on_close(Closing(), [&] { socket.AbortLink(); });
  const auto has_commands = [](const State& state) { return state.command_link_up; };
  for (;;) {
    if (Connect(socket, port)) {
      Announce([&](State& state) {
        ++state.block.change_counter;
        state.*is_up = true;
      });
      serve();
      Announce([&](State& state) { state.*is_up = false; });
    }
    socket.CloseStreams();
    do {
      if (!Await(has_commands) || !Pause(kPauseBeforeStreamLink)) return;
    } while (!state_.With(has_commands));
  }
}

void EthernetSlot::ReceiveSamples() {
  std::vector<AdcFrame> frames(kMostFramesAtOnce);
  const std::span bytes(reinterpret_cast<char*>(frames.data()), std::span(frames).size_bytes());
  // A long gap costs the rest of its transfer too, however the bytes happen to arrive.
  bool drops_transfer = false;
  const auto take = [&](State& state, const AdcFrame& frame) {
    if (!state.block.adc_running) return Drain(state, IsZeroFrame(frame));
    if (state.adc_frames++ % state.block.adc_transfer_blocks == 0) drops_transfer = false;
    drops_transfer = drops_transfer || !TakeAdcFrame(state, frame);
    return false;
  };

  std::size_t filled = 0;
  while (const std::optional<std::size_t> size = adc_socket_.ReceiveSome(bytes.subspan(filled))) {
    const std::span whole = std::span(frames).first((filled + *size) / sizeof(AdcFrame));
    bool has_news = false;
    state_.With([&](State& state) {
      for (const AdcFrame& frame : whole) has_news |= take(state, frame);
      has_news |= state.block.dac_running != 0;  // More of it may be due.
    });
    if (has_news) state_.Change([](State&) {});
    filled = (filled + *size) % sizeof(AdcFrame);
    std::memmove(bytes.data(), bytes.data() + whole.size_bytes(), filled);
  }
}

bool EthernetSlot::TakeAdcFrame(State& state, const AdcFrame& frame) {
  return KeepAdcFrame(state, frame.number, frame.words);
}

void EthernetSlot::SendSamples() {
  std::vector<DacFrame> batch;
  batch.reserve(kMostFramesAtOnce);
  const auto is_due = [](const State& state) {
    return !state.block.dac_running || IsDacDue(state.block, state.dac_words_sent);
  };
  for (bool works = true; works;) {
    Await(is_due);
    bool is_acknowledged = false;
    const bool was_sending = state_.With([&](State& state) {
      batch.assign(state.block.dac_running ? state.block.dac_transfer_blocks : 0, {});
      for (DacFrame& frame : batch) TakeDacFrame(state, frame.words);
      is_acknowledged = AcknowledgesDacFrames(state.block);
      return std::exchange(state.dac_is_sending, !batch.empty());
    });
    if (!batch.empty()) {
      works = SendDacBatch(batch, is_acknowledged);
    } else if (was_sending) {
      state_.Change([](State&) {});
    } else {
      std::array<char, 64> stray;
      const link::Monitor<State>::Waiter start(state_, [](const State& state) { return state.block.dac_running != 0; });
      works = dac_socket_.ReceiveSome(stray, start.Token()).has_value();
    }
  }
}

bool EthernetSlot::SendDacBatch(std::span<const DacFrame> frames, bool is_acknowledged) {
  if (!is_acknowledged) return dac_socket_.SendBytes(platform::BytesOf(frames));
  for (const DacFrame& frame : frames) {
    char acknowledgement = 0;
    if (!dac_socket_.SendBytes(platform::BytesOf(frame)) || !dac_socket_.ReceiveFrame(acknowledgement)) return false;
    if (!FinishesDacBatch() && !state_.With([](const State& state) { return state.block.dac_running; })) break;
  }
  return true;
}

}  // namespace qelora::drivers::ethlink
