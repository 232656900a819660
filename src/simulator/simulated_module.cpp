#include "simulator/simulated_module.h"

#include "qxadc/device_type.h"
#include "qxadc/settings.h"

namespace qelora::simulator {

using qxadc::DeviceInfoBlock;
using qxadc::Side;
using qxadc::Status;
using std::chrono::nanoseconds;

SimulatedModule::SimulatedModule(const ModuleSpec& spec, std::function<Instant()> clock)
    : hardware_(spec.hardware),
      clock_(std::move(clock)),
      adc_ring_(qxadc::SharedMemory::CreateRing(qxadc::kRingWords)),
      dac_ring_(qxadc::SharedMemory::CreateRing(qxadc::kRingWords)),
      network_(spec),
      block_(InitialBlock(hardware_)),
      front_end_(hardware_, spec.surroundings.inputs),
      firmware_(hardware_),
      timekeeping_(spec.surroundings),
      digital_input_(spec.surroundings.digital_input),
      link_lost_(spec.surroundings.link_lost) {}

void SimulatedModule::SetSurroundings(const Surroundings& surroundings) {
  const auto lock = LockAndAdvance();
  front_end_.SetInputs(surroundings.inputs);
  digital_input_ = surroundings.digital_input;
  timekeeping_.Change(surroundings);
  link_lost_ = surroundings.link_lost;
  if (link_lost_) {
    SetRunning(Side::kDac, false);
    SetRunning(Side::kAdc, false);
    stream_.reset();
  }
}

DeviceInfoBlock SimulatedModule::GetData() {
  const auto lock = LockAndAdvance();
  // A line that is an output reads back what it drives.
  const std::uint32_t driven = block_.digital_output_enable;
  const std::uint32_t lines = qxadc::LowBits(qxadc::TraitsOf(hardware_.type).digital_lines);
  block_.digital_input = ((block_.digital_output & driven) | (digital_input_ & ~driven)) & lines;
  block_.current_counter = now_.monotonic.count();
  if (hardware_.clock == ClockAccess::kBlock) {
    block_.device_clock_s = firmware_.ClockTime(WholeSeconds(now_.since_1970));
  }
  timekeeping_.Describe(block_);
  return block_;
}

Status SimulatedModule::PutData(const DeviceInfoBlock& block) {
  const auto lock = LockAndAdvance();
  for (int output = 0; output < qxadc::kMaxDacOutputs; ++output) block_.attenuation[output] = block.attenuation[output];
  block_.pwm = block.pwm;
  block_.start_time = block.start_time;
  front_end_.SetPort(PortLevelsOf(block_), now_.monotonic);
  return qxadc::kOk;
}

Status SimulatedModule::PutInfo(const DeviceInfoBlock& block) {
  const auto lock = LockAndAdvance();
  const bool same_frames = qxadc::HaveSameFrames(block_, block);
  qxadc::CopySettings(block, block_);
  ++block_.change_counter;
  front_end_.SetPort(PortLevelsOf(block_), now_.monotonic);
  if (!same_frames) RestartStream();
  return qxadc::kOk;
}

const qxadc::SharedMemory& SimulatedModule::Buffer(Side side) {
  return side == Side::kAdc ? adc_ring_ : dac_ring_;
}

Status SimulatedModule::Start(Side side) {
  const auto lock = LockAndAdvance();
  if (IsRunning(side)) return qxadc::kOk;
  if ((side == Side::kAdc ? block_.adc_channel_count : block_.dac_channel_count) == 0) return qxadc::kNothingToStart;
  SetRunning(side, true);
  if (side == Side::kDac) block_.dac_position = 0;
  RestartStream();
  return qxadc::kOk;
}

Status SimulatedModule::Stop(Side side) {
  const auto lock = LockAndAdvance();
  if (!IsRunning(side)) return qxadc::kOk;
  SetRunning(side, false);
  if (side == Side::kAdc || !IsRunning(Side::kAdc)) stream_.reset();
  return qxadc::kOk;
}

Status SimulatedModule::Send(const qxadc::CardCommand& command) {
  const auto lock = LockAndAdvance();
  reply_ = timekeeping_.Answer(command);
  if (!reply_) reply_ = firmware_.Answer(command, WholeSeconds(now_.since_1970));
  return qxadc::kOk;
}

Status SimulatedModule::Receive(qxadc::CardCommand& reply) {
  const std::scoped_lock lock(mutex_);
  if (!reply_) return qxadc::kNoReply;
  reply = *std::exchange(reply_, std::nullopt);
  return qxadc::kOk;
}

Status SimulatedModule::WriteDigitalPort(std::uint32_t output, std::uint32_t output_enable) {
  const auto lock = LockAndAdvance();
  block_.digital_output = output;
  block_.digital_output_enable = output_enable;
  front_end_.SetPort(PortLevelsOf(block_), now_.monotonic);
  return qxadc::kOk;
}

std::optional<qxadc::SensorChannel> SimulatedModule::DescribeSensor(int input) {
  if (input < 0 || input >= std::ssize(hardware_.channels)) return std::nullopt;
  return hardware_.channels[input];
}

Status SimulatedModule::ConfigureUart(const qxadc::UartConfig& config) {
  const auto lock = LockAndAdvance();
  return timekeeping_.ConfigureUart(config);
}

Status SimulatedModule::BufferUart(bool on) {
  const auto lock = LockAndAdvance();
  return timekeeping_.BufferUart(on);
}

Status SimulatedModule::ReadUart(std::span<std::uint8_t> bytes, int& count) {
  const auto lock = LockAndAdvance();
  return timekeeping_.ReadUart(bytes, count);
}

qxadc::LinkState SimulatedModule::Link() {
  const std::scoped_lock lock(mutex_);
  return link_lost_ ? qxadc::kLinkCommandLost : qxadc::kLinkReady;
}

std::unique_lock<std::mutex> SimulatedModule::LockAndAdvance() {
  std::unique_lock lock(mutex_);
  now_ = clock_();
  timekeeping_.Advance(now_.since_1970);
  if (stream_ && now_.monotonic >= stream_start_) {
    stream_->Advance(TimeAtSpeed(hardware_.speed, now_.monotonic - stream_start_));
  } else {
    front_end_.Rest(now_.monotonic);
  }
  return lock;
}

void SimulatedModule::RestartStream() {
  stream_.reset();
  // The ADC gives the tick, and the DAC waits for it, unless the module has no input to sample.
  if (!IsRunning(block_.adc_channel_count > 0 ? Side::kAdc : Side::kDac)) return;
  // Each "+" below makes a copy: no reference may bind to a packed field.
  const nanoseconds delay = StartDelay(Ticks(+block_.start_time), timekeeping_.ModuleTime());
  stream_start_ = now_.monotonic + delay;
  std::optional<TimeCodeSource> time_codes;
  if (hardware_.time_codes) {
    time_codes.emplace(*hardware_.time_codes, now_.since_1970 + delay, block_.adc_rate_hz * hardware_.speed,
                       +block_.adc_channel_count);
  }
  stream_.emplace(block_, front_end_, adc_ring_.As<std::int16_t>(), dac_ring_.As<std::int16_t>(), stream_start_,
                  time_codes);
}

bool SimulatedModule::IsRunning(Side side) const {
  return side == Side::kAdc ? block_.adc_running : block_.dac_running;
}

void SimulatedModule::SetRunning(Side side, bool running) {
  if (IsRunning(side) == running) return;
  if (side == Side::kAdc) {
    block_.adc_running = running;
  } else {
    block_.dac_running = running;
  }
  ++block_.change_counter;
}

}  // namespace qelora::simulator
