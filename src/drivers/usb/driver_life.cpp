// A driver's start-up, sleep and end, and its streams.

#include "drivers/common/calibration.h"
#include "drivers/usb/driver.h"
#include "qxadc/settings.h"

namespace qelora::drivers::usb {
namespace {

using qxadc::Side;

constexpr std::chrono::seconds kKeepAlivePeriod{60};
constexpr std::uint16_t kUsualDigitalLines = 8;

/// Whether the module's own clock brings samples, and no start signal is awaited any more.
bool MeasuresByItself(const qxadc::DeviceInfoBlock& block) {
  const bool awaits_start = (block.adc_external_start != 0 || block.start_time != 0) && block.flag == 0;
  return block.adc_running != 0 && block.adc_external_clock == 0 && !awaits_start;
}

}  // namespace

Driver::Driver(const Profile& profile, std::shared_ptr<Device> device, const platform::Clock& clock)
    : profile_(profile),
      device_(std::move(device)),
      clock_(clock),
      channel_(*device_, clock, [this] { TellOfSpeakingAgain(); }),
      adc_(profile, *device_, live_, clock, dac_),
      dac_(profile, *device_, live_) {}

StatusWord Driver::StartUp() {
  const std::scoped_lock lock(turn_);
  StatusWord code = InitDevice();
  if (code != 0 && profile_.cycles_port && !released_) {
    device_->CyclePort();
    channel_.ForgetSilence();
    code = InitDevice();
  }
  if (released_) return code != 0 ? code : status::kAsleep;
  if (code == 0 && profile_.keeps_alive) keep_alive_ = std::jthread([this](std::stop_token stop) { KeepAlive(stop); });
  return code;
}

void Driver::Sleep() {
  InTurn([&] {
    StopAll();
    restores_settings_ = QueryDeviceState() == 0;
    live_.With([&](const Info& block) { saved_ = block; });
    asleep_ = true;
    return status::kOk;
  });
}

void Driver::Wake() {
  const std::scoped_lock lock(turn_);
  if (!asleep_) return;
  if (InitDevice() != 0 || restores_settings_) {
    live_.With([&](Info& block) { block = *saved_; });
    SendSettings(Action::kNone, Action::kNone);
  }
  live_.With([&](Info& block) {
    block.change_counter = saved_->change_counter + 1;
    saved_.reset();
  });
  asleep_ = false;
}

void Driver::Release() {
  if (released_.exchange(true)) return;
  channel_.Close();
  std::jthread keep_alive;  // Joined when the turn is free again.
  const std::scoped_lock lock(turn_);
  keep_alive = std::move(keep_alive_);
  adc_.Stop();
  dac_.Stop();
}

qxadc::LinkState Driver::Link() const {
  return released_ || !device_->IsPresent() ? qxadc::kLinkNotOpen : qxadc::kLinkReady;
}

void Driver::SetExclusive(bool on) {
  const std::scoped_lock lock(turn_);
  is_exclusive_ = on;
}

void Driver::TellOfSpeakingAgain() {
  live_.With([](Info& block) {
    const bool stands = block.adc_channel_count > 0 ? block.adc_running == 0 : block.dac_running == 0;
    if (stands) ++block.change_counter;
  });
}

void Driver::KeepAlive(const std::stop_token& stop) {
  std::pair<int, std::int64_t> progress;
  for (auto quiet_since = channel_.LastUse(); clock_.SleepUntil(quiet_since + kKeepAlivePeriod, stop);) {
    if (channel_.LastUse() > quiet_since) {
      quiet_since = channel_.LastUse();
      continue;
    }
    InTurn([&] {
      const StatusWord code = is_exclusive_ ? status::kOk : QueryDeviceState();
      const Info block = live_.Copy();
      const std::pair<int, std::int64_t> now(block.change_counter, block.flag);
      // The module has begun anew behind its USB chip, and so must whoever has started it.
      const bool stands = now == std::exchange(progress, now) && MeasuresByItself(block);
      if (code == 0 && stands) CountChange();
      return code;
    });
    quiet_since = clock_.Now();
  }
}

StatusWord Driver::InitDevice() {
  command_buffer_ = {};
  live_.With([&](Info& block) {
    block = {};
    SetSizes(block);
  });
  if (const StatusWord code = QueryDeviceState(); code != 0) return code;

  const ParameterBlock reply = command_buffer_;
  live_.With([&](Info& block) {
    SetSizes(block);
    TakeIdentity(reply, block);
    traits_ = {.type = profile_.type,
               .serial = static_cast<std::int32_t>(reply.serial),
               .coded_inputs = profile_.layout.gain_codes,
               .has_digital_commands = profile_.layout.has_digital_commands,
               .has_serial_port = Has(kService)};
    SetStartValues(reply, block, traits_);
    if (traits_.adc_clock_hz == 0) traits_.adc_clock_hz = block.adc_clock_hz;
    traits_.dac_clock_hz = block.dac_rate_hz * block.dac_rate_code;
  });
  StopAll();
  LoadCalibration();
  return status::kOk;
}

void Driver::SetSizes(Info& block) const {
  drivers::SetSizes(profile_.adc, profile_.dac, block);
  if (const auto& buffer = profile_.dac_buffer_words) {
    block.dac_buffer_words = buffer->start;
    block.dac_buffer_words_most = buffer->most;
  }
}

void Driver::TakeIdentity(const ParameterBlock& reply, Info& block) const {
  const SettingsLayout& layout = profile_.layout;
  block.adc_present = profile_.is_plain ? reply.adc_present : reply.adc_channels != 0;
  block.dac_present = !HasDac() ? 0 : profile_.is_plain ? reply.dac_present : reply.dac_outputs != 0;
  block.device_code = reply.device_code;
  block.adc_channels =
      reply.adc_channels >= 1 && reply.adc_channels <= layout.inputs ? reply.adc_channels : layout.inputs;
  block.dac_outputs =
      profile_.is_plain && reply.dac_outputs == 0 ? layout.outputs : std::min<int>(reply.dac_outputs, layout.outputs);
  block.adc_channel_mask = qxadc::LowBits(block.adc_channels);
  block.dac_channel_mask = block.dac_present != 0;
  CountChannels(layout, block);
  block.icp_mask = block.icp_second_mode_mask = block.differential_mask = 0;
  block.adc_bits = 16;
  block.adc_sample_words = 1;
  block.connection_kind = qxadc::ConnectionKind::kUsb;
  block.count_word = CountWordOf(reply);
  block.counter_frequency_hz = std::nano::den;
  SetDriverVersion(profile_.version, block);
  if (!HasDac()) return;
  block.dac_bits = 16;
  block.dac_sample_words = 1;
  block.digital_lines = kUsualDigitalLines;
  block.adc_options[0] = 1;
  block.dac_option = 1;
  block.master_sync = 1;
}

void Driver::ResetChannels(Info& block) const {
  drivers::ResetChannels(profile_.layout.inputs, profile_.layout.outputs, block);
}

void Driver::TakeResolutions(const ParameterBlock& reply, double adc_v, double dac_v, Info& block) const {
  block.adc_resolution_v = WrittenOr(reply.adc_resolution_v, adc_v);
  block.dac_resolution_v = WrittenOr(reply.dac_resolution_v, dac_v);
  TakeChannelResolutions(reply, block.adc_channels <= profile_.layout.paired_up_to, block);
}

const qxadc::SharedMemory& Driver::Buffer(Side side) const {
  return side == Side::kAdc ? adc_.Memory() : dac_.Memory();
}

std::int32_t Driver::LeastRingWords(Side side, const Info& block) const {
  return 2 * (side == Side::kAdc ? block.adc_transfer_words_most : block.dac_transfer_words_most);
}

StatusWord Driver::BufferSize(Side side, std::int32_t words) {
  if (side == Side::kDac && !HasDac()) return status::kOk;
  const std::int32_t most = (side == Side::kAdc ? profile_.adc : profile_.dac).ring_words;
  return InTurn([&] {
    return live_.With([&](Info& block) {
      if (words < LeastRingWords(side, block) || words > most) return status::kOutOfRange;
      (side == Side::kAdc ? block.adc_ring_words : block.dac_ring_words) = words;
      (side == Side::kAdc ? block.adc_position : block.dac_position) = 0;
      ++block.change_counter;
      return status::kOk;
    });
  });
}

StatusWord Driver::Start(Side side) {
  if (side == Side::kDac && !HasDac()) return status::kOk;
  return InTurn([&] {
    if (released_) return status::kNotStarted;
    CountChange();
    BeforeStart();
    if (side == Side::kDac) return dac_.IsRunning() ? status::kNotStarted : StartDac();
    if (adc_.IsRunning() || live_.Copy().adc_channel_count == 0) return status::kNotStarted;
    if (const StatusWord code = adc_.Start(); code != 0) return code + status::kFailed;
    return ConfirmStart(adc_, SendAdcStart());
  });
}

StatusWord Driver::Stop(Side side) {
  const std::scoped_lock lock(turn_);
  if (asleep_) return status::kOk;  // The streams stand already.
  CountChange();
  BeforeStop(side);
  const StatusWord code = side == Side::kAdc ? StopAdc() : HasDac() ? StopDac() : status::kOk;
  live_.With([](Info& block) { block.status = status::kOk; });
  return code;
}

StatusWord Driver::SendAdcStart() {
  return SendSettings(Action::kStart, dac_.IsRunning() ? Action::kStart : Action::kNone);
}

StatusWord Driver::StartDac() {
  const StatusWord code = SendSettings(Action::kNone, Action::kStart);
  return code != 0 ? code : StartDacStream();
}

StatusWord Driver::StartDacStream() {
  const StatusWord code = dac_.Start();
  return code != 0 ? code + status::kFailed : status::kOk;
}

StatusWord Driver::ConfirmStart(Stream& stream, StatusWord code) {
  if (code == 0) return status::kOk;
  stream.Stop();
  return code + status::kStartFailed;
}

StatusWord Driver::StopAdc() {
  if (profile_.stops_adc_alone) {
    adc_.Stop();
    return WithdrawStop(SendSettings(Action::kStop, Action::kNone));
  }
  adc_.Halt();
  dac_.Halt();
  const StatusWord code = SendSettings(Action::kStop, Action::kStop);
  adc_.Stop();
  dac_.Stop();
  return WithdrawStop(code);
}

StatusWord Driver::WithdrawStop(StatusWord stopped) {
  if (stopped == 0) SendSettings(Action::kNone, Action::kNone);
  return stopped;
}

StatusWord Driver::StopDac() {
  dac_.Halt();
  const StatusWord code = SendSettings(Action::kNone, Action::kStop);
  dac_.Stop();
  live_.With([](Info& block) { block.dac_position = 0; });
  return code;
}

void Driver::StopAll() {
  CountChange();
  if (HasDac()) StopDac();
  StopAdc();
}

}  // namespace qelora::drivers::usb
