#include "drivers/usb/stream.h"

#include <cmath>
#include <utility>

#include "drivers/common/block_fields.h"
#include "drivers/usb/command_channel.h"

namespace qelora::drivers::usb {
namespace {

using qxadc::DeviceInfoBlock;

constexpr int kReasonShift = 16;
constexpr StatusWord kOverrunBit = 0x800;

/// The thread that takes the ADC's transfers may be kept from running for this long, and lose nothing.
constexpr double kTimeInFlightS = 0.1;
constexpr double kMostTransfersInFlight = 4096;
constexpr std::size_t kStaleBytes = 2 * kBlockBytes;

}  // namespace

Stream::Stream(qxadc::Side side, const Profile& profile, Device& device, const LiveBlock& live)
    : profile_(profile),
      device_(device),
      live_(live),
      pipe_(side == qxadc::Side::kAdc ? Pipe::kAdc : Pipe::kDac),
      capacity_words_((IsAdc() ? profile.adc : profile.dac).ring_words),
      memory_(qxadc::SharedMemory::CreateRing(std::max(capacity_words_, 1))) {}

StatusWord Stream::Start() {
  Stop();
  const bool fits = live_.With([&](DeviceInfoBlock& block) {
    if (IsAdc()) {
      block.adc_position = 0;
      block.adc_words = 0;
      block.flag = 0;
    } else {
      block.dac_position = 0;
      block.dac_blocks_sent = 0;
    }
    if (!Fits(block)) FinishWith(Finish::kNotRunning, block);
    return Fits(block);
  });
  if (!fits) return status::kNotStarted;

  slots_.resize(Begin());
  return live_.With([&](DeviceInfoBlock& block) {
    is_active_ = true;
    held_back_ = nullptr;
    SetRunning(block, true);
    for (Slot& slot : slots_) {
      slot.transfer.on_end = [this, &slot](Outcome outcome, std::size_t moved) {
        live_.With([&](DeviceInfoBlock& now) {
          if (!is_active_) return;
          const std::optional<Finish> reason = Complete(slot, outcome, moved, now);
          reason ? FinishWith(*reason, now) : Arm(slot, now);
        });
      };
      if (is_active_) Arm(slot, block);
    }
    return is_active_ ? status::kOk : status::kNotSubmitted;
  });
}

void Stream::Stop() {
  const bool needs_reset = live_.With([&](DeviceInfoBlock& block) {
    SetRunning(block, false);
    FinishWith(Finish::kStopped, block);
    return std::exchange(needs_reset_, false);
  });
  device_.Cancel(pipe_);
  if (needs_reset) device_.Reset(pipe_);
}

bool Stream::IsRunning() const {
  return live_.With([&](const DeviceInfoBlock& block) { return Runs(block); });
}

void Stream::Halt() {
  live_.With([&](DeviceInfoBlock& block) { SetRunning(block, false); });
}

std::span<std::int16_t> Stream::Ring(const DeviceInfoBlock& block) const {
  return {memory_.As<std::int16_t>(), static_cast<std::size_t>(IsAdc() ? block.adc_ring_words : block.dac_ring_words)};
}

void Stream::SetRunning(DeviceInfoBlock& block, bool running) const {
  if (IsAdc()) {
    block.adc_running = running;
  } else {
    block.dac_running = running;
  }
}

bool Stream::Fits(const DeviceInfoBlock& block) const {
  const std::size_t size = Ring(block).size();
  const std::size_t position = IsAdc() ? block.adc_position : block.dac_position;
  const std::size_t transfer = IsAdc() ? block.adc_transfer_words : block.dac_transfer_words;
  return position < size && size <= static_cast<std::size_t>(capacity_words_) && size >= 2 * transfer;
}

void Stream::Continue(DeviceInfoBlock& block) {
  if (is_active_ && held_back_) Arm(*std::exchange(held_back_, nullptr), block);
}

void Stream::Arm(Slot& slot, DeviceInfoBlock& block) {
  if (!IsDue(block)) {
    held_back_ = &slot;
    return;
  }
  Load(block, slot.bytes);
  slot.transfer.bytes = slot.bytes;
  if (!device_.Submit(pipe_, slot.transfer)) FinishWith(Finish::kNotSubmitted, block);
}

std::optional<Finish> Stream::Complete(Slot& slot, Outcome outcome, std::size_t moved, DeviceInfoBlock& block) {
  if (!Runs(block) || (IsAdc() && block.adc_channel_count == 0)) return Finish::kNotRunning;
  if (outcome != Outcome::kDone) {
    needs_reset_ = true;
    return Finish::kTransferFailed;
  }
  if (moved != slot.bytes.size()) return Finish::kWrongLength;
  return Fits(block) ? Unload(block, slot.bytes) : Finish::kDoesNotFit;
}

void Stream::FinishWith(Finish reason, DeviceInfoBlock& block) {
  is_active_ = false;
  // Whoever stops it on purpose counts that.
  if (Runs(block)) ++block.change_counter;
  SetRunning(block, false);
  block.status = static_cast<StatusWord>(reason) << kReasonShift | (reason == Finish::kBlocksLost ? kOverrunBit : 0);
}

int AdcStream::Begin() {
  Drain(device_, Pipe::kAdc, kStaleBytes);
  framing_ = NewFraming();
  const DeviceInfoBlock block = live_.With([this](const DeviceInfoBlock& now) {
    writer_ = RingWriter(profile_.gaps, writer_);  // Others may be asking it for the lost blocks.
    return now;
  });
  const double words = kTimeInFlightS * block.adc_rate_hz * block.adc_channel_count * block.adc_sample_words;
  // One more, for the transfer that is nearly full when the thread is held up.
  return 1 +
         static_cast<int>(std::min(kMostTransfersInFlight, std::max(1.0, std::ceil(words / block.adc_transfer_words))));
}

void AdcStream::Load(DeviceInfoBlock& block, std::vector<std::uint8_t>& bytes) {
  bytes.resize(block.adc_transfer_blocks * framing_.BytesPerBlock());
}

std::optional<Finish> AdcStream::Unload(DeviceInfoBlock& block, std::span<const std::uint8_t> bytes) {
  const std::int64_t now = CounterOf(clock_);
  block.completion_interval = now - block.last_completion_counter;
  block.last_completion_counter = now;

  std::size_t position = block.adc_position;
  while (const Block* const next = framing_.Unpack(bytes)) {
    const auto [words, number] = std::bit_cast<AdcBlock>(*next);
    const auto outcome = writer_.Write(number, std::span(words).first(block.adc_block_words), Ring(block), position);
    if (outcome == RingWriter::Outcome::kBroken) return Finish::kBlocksLost;
    if (outcome == RingWriter::Outcome::kOutOfStep) ++block.change_counter;
  }
  block.adc_position = static_cast<std::int32_t>(position);
  writer_.Describe(block);
  block.flag = static_cast<std::int64_t>(writer_.Progress());
  dac_.Continue(block);
  return {};
}

int DacStream::Begin() {
  sends_silence_ = profile_.begins_dac_silent;
  return 1;
}

bool DacStream::IsDue(const DeviceInfoBlock& block) const {
  return !profile_.holds_back_dac || IsDacDue(block, std::uint64_t{block.dac_blocks_sent} * block.dac_block_words);
}

void DacStream::Load(DeviceInfoBlock& block, std::vector<std::uint8_t>& bytes) {
  const std::size_t block_bytes = framing_.BytesPerBlock();
  bytes.resize(block.dac_transfer_blocks * block_bytes);
  std::size_t position = block.dac_position;
  for (std::size_t done = 0; done < bytes.size(); done += block_bytes) {
    DacBlock words{};
    position = ReadRing(Ring(block), position, std::span(words).first(block.dac_block_words));
    framing_.Pack(sends_silence_ ? Block{} : std::bit_cast<Block>(words), std::span(bytes).subspan(done));
  }
  sends_silence_ = false;
  block.dac_position = static_cast<std::int32_t>(position);
  block.dac_blocks_sent += block.dac_transfer_blocks;
}

}  // namespace qelora::drivers::usb
