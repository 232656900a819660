#include "drivers/common/driver_module.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <utility>

#include "drivers/common/block_fields.h"
#include "drivers/common/parameter_block.h"
#include "qxadc/device_type.h"
#include "qxadc/rates.h"
#include "qxadc/settings.h"

namespace qelora::drivers {
namespace {

using qxadc::DeviceInfoBlock;
using qxadc::kOk;
using qxadc::Side;
using qxadc::Status;

constexpr double kLongestAdcTransferS = 0.05;
/// Writers may begin this near to the DAC position, which they learn a moment late: one step must not pass them.
constexpr double kLongestDacTransferS = 0.04;

/// A recorder lists its card within 0.2 s. An output cannot wait for the end of a long file: its copy is cut instead.
constexpr std::chrono::milliseconds kPatienceForDirectory{300};
constexpr std::chrono::milliseconds kPatienceForFile{150};
constexpr std::size_t kMostKeptReplies = 4096;
constexpr std::chrono::milliseconds kPatienceAfterCut{100};
constexpr std::chrono::milliseconds kReceiveTurn{50};

double GainOfCode(std::span<const double> gains, std::uint16_t code) {
  return gains[std::min<std::size_t>(code, gains.size() - 1)];
}

/// Holds the masks to the channels that exist: a module may report any.
void LimitChannels(DeviceInfoBlock& block) {
  block.adc_present = block.adc_present != 0;
  block.dac_present = block.dac_present != 0 && block.dac_outputs > 0;
  if (!block.adc_present) block.adc_channels = 0;
  if (!block.dac_present) block.dac_outputs = 0;
  block.adc_channel_mask &= qxadc::LowBits(block.adc_channels);
  block.dac_channel_mask &= qxadc::LowBits(block.dac_outputs);
  block.adc_channel_count = std::popcount(block.adc_channel_mask);
  block.dac_channel_count = std::popcount(block.dac_channel_mask);
}

/// Blocks end anywhere in a frame, but a reader that joins a running stream takes its position for the start of one.
void HoldBackPartOfFrame(DeviceInfoBlock& block) {
  const std::uint64_t frame_words = block.adc_channel_count * block.adc_sample_words;
  if (frame_words == 0) return;
  const auto part = static_cast<int>(block.adc_words % frame_words);
  block.adc_position = (block.adc_position + block.adc_ring_words - part) % block.adc_ring_words;
}

void FollowRateCodes(const Traits& traits, DeviceInfoBlock& block) {
  block.abilities.rate_rule = traits.rate_rule;
  block.adc_clock_hz = traits.adc_clock_hz;
  block.dac_clock_hz = traits.dac_clock_hz;
  // Each "+" makes a copy: no reference may bind to a packed field.
  block.adc_rate_hz =
      qxadc::AdcRateHz({traits.type, block}, {block.adc_mode, block.adc_rate_code}, block.adc_channel_count)
          .value_or(+block.adc_rate_hz);
  block.dac_rate_hz = qxadc::DacRateHz(block.dac_rate_code, block.dac_clock_hz).value_or(+block.dac_rate_hz);
}

void FollowGainCodes(const Traits& traits, DeviceInfoBlock& block) {
  const std::span<const double> gains = qxadc::TraitsOf(traits.type).gains;
  for (int input = 0; input < block.adc_channels; ++input) {
    const bool is_calibrated = traits.calibrates_gains && block.gain_code[input] != 0 && block.gain[input] > 1;
    if (!is_calibrated) block.gain[input] = GainOfCode(gains, block.gain_code[input]);
    block.preamplifier_gain[input] = GainOfCode(qxadc::kPreamplifierGains, block.preamplifier_code[input]);
  }
}

void FollowAttenuatorCodes(Attenuator attenuator, DeviceInfoBlock& block) {
  block.abilities.has_attenuator = block.dac_present && attenuator != Attenuator::kNone;
  block.abilities.has_fine_attenuator = block.dac_present && attenuator == Attenuator::kFactor;
  if (attenuator == Attenuator::kRanges) return;  // The driver has the calibrated factor.
  for (int output = 0; output < qxadc::kMaxDacOutputs; ++output) {
    block.attenuation[output] =
        attenuator == Attenuator::kFactor ? block.attenuator_code[output] / kAttenuatorSteps : 1;
  }
}

std::uint16_t NearestAttenuatorCode(Attenuator attenuator, double factor) {
  if (attenuator == Attenuator::kFactor) {
    return static_cast<std::uint16_t>(std::clamp<long>(std::lround(factor * kAttenuatorSteps), 0, kOpenAttenuator));
  }
  return std::ranges::min_element(kAttenuatorRanges, {}, [=](double range) { return std::abs(range - factor); }) -
         kAttenuatorRanges;
}

/// The blocks that `seconds` of a stream fill, from 1 to `most`.
std::uint16_t BlocksIn(double seconds, double words_per_s, int block_words, int most) {
  if (words_per_s == 0) return most;
  return static_cast<std::uint16_t>(std::max(1.0, std::min<double>(seconds * words_per_s / block_words, most)));
}

/// What a module is to hold ahead of its DAC lasts as long as at `start_up`, so that a slow output does not trail, but
/// no longer than a control loop can wait for its own drive, and is four transfers at least.
std::uint32_t DacBufferWords(const DeviceInfoBlock& start_up, const DeviceInfoBlock& block) {
  if (DacWordsPerSecond(start_up) == 0 || DacWordsPerSecond(block) == 0) return block.dac_buffer_words;
  const double lead_s = std::min(start_up.dac_buffer_words / DacWordsPerSecond(start_up), kLongestDacLeadS);
  return std::max<std::uint32_t>(std::lround(lead_s * DacWordsPerSecond(block)),
                                 4 * block.dac_transfer_blocks * block.dac_block_words);
}

/// Whether two blocks make a module do the same. What follows from the codes is not compared.
bool HaveSameCodes(const DeviceInfoBlock& a, DeviceInfoBlock b) {
  for (int input = 0; input < qxadc::kMaxAdcChannels; ++input) {
    b.gain[input] = a.gain[input];
    b.preamplifier_gain[input] = a.preamplifier_gain[input];
  }
  b.adc_rate_hz = a.adc_rate_hz;
  b.dac_rate_hz = a.dac_rate_hz;
  DeviceInfoBlock changed = a;
  qxadc::CopySettings(b, changed);
  return std::memcmp(&changed, &a, sizeof a) == 0;
}

/// Takes from `wanted` what is quieter or off there.
void KeepSafer(const DeviceInfoBlock& wanted, DeviceInfoBlock& block) {
  block.digital_output &= wanted.digital_output;
  for (int output = 0; output < qxadc::kMaxDacOutputs; ++output) {
    if (wanted.attenuation[output] >= block.attenuation[output]) continue;
    block.attenuation[output] = wanted.attenuation[output];
    block.attenuator_code[output] = wanted.attenuator_code[output];
  }
}

bool HaveSameTransfers(const DeviceInfoBlock& a, const DeviceInfoBlock& b) {
  return a.adc_transfer_blocks == b.adc_transfer_blocks && a.dac_transfer_blocks == b.dac_transfer_blocks &&
         a.dac_buffer_words == b.dac_buffer_words;
}

}  // namespace

DriverModule::DriverModule(std::shared_ptr<Driver> driver) : driver_(std::move(driver)), start_up_(driver_->GetData()) {
  Tune();  // A start tries again, and tells of a failure.
}

DeviceInfoBlock DriverModule::GetData() {
  std::unique_lock lock(restarts_mutex_);
  DeviceInfoBlock block = driver_->GetData();
  block.adc_running |= restarts_.adc;
  block.dac_running |= restarts_.dac;
  lock.unlock();
  const Traits traits = driver_->GetTraits();
  LimitChannels(block);
  HoldBackPartOfFrame(block);
  FollowRateCodes(traits, block);
  FollowGainCodes(traits, block);
  FollowAttenuatorCodes(traits.attenuator, block);
  block.dac_usual_rate_hz = start_up_.dac_rate_hz;
  return block;
}

Status DriverModule::PutData(const DeviceInfoBlock& block) {
  const DeviceInfoBlock current = GetData();
  const Attenuator attenuator = driver_->GetTraits().attenuator;
  DeviceInfoBlock next = driver_->GetData();
  next.start_time = block.start_time;
  bool attenuates = false;
  for (int output = 0; output < current.dac_outputs; ++output) {
    if (block.attenuation[output] == current.attenuation[output]) continue;
    if (attenuator == Attenuator::kNone) return qxadc::kNotSupported;
    const std::uint16_t code = NearestAttenuatorCode(attenuator, block.attenuation[output]);
    attenuates |= std::exchange(next.attenuator_code[output], code) != code;
    next.attenuation[output] = attenuator == Attenuator::kRanges ? kAttenuatorRanges[code] : code / kAttenuatorSteps;
  }
  if (attenuates && !driver_->SendsSettings()) return qxadc::kNotSupported;
  if (attenuates || (settings_are_due_ && driver_->SendsSettings())) return PutSettings(next, Put::kQuietly);
  return block.start_time == current.start_time ? kOk : PutSettings(next, Put::kLocally);
}

Status DriverModule::GetInfo() {
  // The block would take the device's settings for those that it should have.
  if (const Status status = EndDoubt(); status != kOk) return status;
  DeviceInfoBlock unused;
  return StatusOf(ForCommand().GetInfo(unused));
}

Status DriverModule::PutInfo(const DeviceInfoBlock& block) {
  const DeviceInfoBlock current = GetData();
  const DeviceInfoBlock next = Prepare(block);
  if (HaveSameCodes(current, next) && !settings_are_due_) return kOk;
  if (phase_ == Phase::kIdle || (qxadc::HaveSameFrames(current, next) && driver_->SendsSettings())) {
    return PutSettings(next, Put::kAsChange);
  }
  return StartAnew(current.adc_running && next.adc_channel_count > 0, current.dac_running && next.dac_channel_count > 0,
                   &next);
}

Status DriverModule::Start(Side side) {
  const DeviceInfoBlock block = GetData();
  if (side == Side::kAdc ? block.adc_running : block.dac_running) return kOk;
  if ((side == Side::kAdc ? block.adc_channel_count : block.dac_channel_count) == 0) return qxadc::kNothingToStart;
  if (phase_ == Phase::kDacWaits && block.dac_running) return StartSide(side);
  return StartAnew(side == Side::kAdc || block.adc_running, side == Side::kDac || block.dac_running);
}

Status DriverModule::Stop(Side side) {
  if (phase_ == Phase::kIdle) return kOk;
  const DeviceInfoBlock block = driver_->GetData();
  if (!(side == Side::kAdc ? block.dac_running : block.adc_running)) return StopBoth();
  const bool is_running = side == Side::kAdc ? phase_ == Phase::kTicking : dac_was_started_;
  if (!is_running) return kOk;
  if (const Status status = StatusOf(ForCommand().Stop(side)); status != kOk) return status;
  dac_was_started_ = driver_->GetData().dac_running;
  if (side == Side::kAdc && !dac_was_started_) phase_ = Phase::kIdle;
  return kOk;
}

Status DriverModule::Send(const qxadc::CardCommand& command) {
  kept_replies_.clear();
  raw_replies_were_cut_ = false;
  reply_deadline_.reset();
  const Status status = StatusOf(driver_->SendCommand(command));
  raw_replies_ = status == kOk ? RawReplies(command) : RawReplies();
  return status;
}

Status DriverModule::Receive(qxadc::CardCommand& reply) {
  if (!kept_replies_.empty()) {
    reply = kept_replies_.front();
    kept_replies_.pop_front();
    return kOk;
  }
  using Clock = std::chrono::steady_clock;
  const Clock::time_point begin = Clock::now();
  if (!reply_deadline_) reply_deadline_ = begin + (raw_replies_were_cut_ ? kPatienceAfterCut : driver_->ReplyTime());
  const StatusWord code = driver_->ReceiveCommand(reply, kReceiveTurn);
  const Clock::time_point end = Clock::now();
  // Whatever ends before its time has not failed for want of a reply.
  if (code != 0 && end >= begin + kReceiveTurn && end < *reply_deadline_) return qxadc::kStillDue;
  reply_deadline_.reset();
  if (code == 0) raw_replies_.Count(reply);
  return StatusOf(code);
}

void DriverModule::SetExclusive(bool on) {
  serial_poller_.Pause(on);
  driver_->SetExclusive(on);
  if (on) return;
  raw_replies_ = {};
  kept_replies_.clear();
}

Driver& DriverModule::ForCommand() {
  const auto deadline =
      std::chrono::steady_clock::now() + (raw_replies_.AreOfFile() ? kPatienceForFile : kPatienceForDirectory);
  while (raw_replies_.AreSeveral() && !raw_replies_.AreComplete()) {
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(deadline - std::chrono::steady_clock::now());
    qxadc::CardCommand reply;
    raw_replies_were_cut_ =
        left.count() <= 0 || kept_replies_.size() >= kMostKeptReplies || driver_->ReceiveCommand(reply, left) != 0;
    if (raw_replies_were_cut_) {
      raw_replies_ = {};
    } else {
      raw_replies_.Count(reply);
      kept_replies_.push_back(reply);
    }
  }
  return *driver_;
}

Status DriverModule::ReadDigitalPort() {
  std::uint32_t unused = 0;
  return driver_->GetTraits().has_digital_commands ? StatusOf(ForCommand().GetDigInput(unused)) : GetInfo();
}

Status DriverModule::WriteDigitalPort(std::uint32_t output, std::uint32_t output_enable) {
  const Status status = SendDigitalPort(output, output_enable);
  if (status == qxadc::kNotSupported) return status;
  lines_are_due_ = false;
  // The next settings, whoever sends them, must not switch on again what was to go off.
  if (status != kOk) ClearLinesWithNextCommand(~output);
  return status;
}

void DriverModule::ClearLinesWithNextCommand(std::uint32_t lines) {
  DeviceInfoBlock block = driver_->GetData();
  block.digital_output &= ~lines;
  PutSettings(block, Put::kLocally);
  lines_are_due_ = true;
}

Status DriverModule::EndDoubt() {
  const DeviceInfoBlock block = driver_->GetData();
  const Status status = lines_are_due_ ? WriteDigitalPort(block.digital_output, block.digital_output_enable) : kOk;
  const bool sends_settings = status == kOk && settings_are_due_ && driver_->SendsSettings();
  return sends_settings ? PutSettings(block, Put::kQuietly) : status;
}

Status DriverModule::SendDigitalPort(std::uint32_t output, std::uint32_t output_enable) {
  DeviceInfoBlock block = driver_->GetData();
  const bool moves_output = std::exchange(block.digital_output, output) != output || lines_are_due_;
  const bool moves_enable = block.digital_output_enable != output_enable;
  if (!driver_->GetTraits().has_digital_commands) {
    if (moves_enable) return qxadc::kNotSupported;
    return moves_output ? PutSettings(block, Put::kQuietly) : kOk;
  }
  // The levels go first, so that a line that becomes an output never drives the old one.
  const Status status = moves_output ? StatusOf(ForCommand().SetDigOutput(output)) : kOk;
  return status == kOk && (moves_enable || lines_are_due_) ? StatusOf(ForCommand().SetDigOutEnable(output_enable))
                                                           : status;
}

Status DriverModule::ConfigureUart(const qxadc::UartConfig& config) {
  if (!driver_->GetTraits().has_serial_port || config.parity != 0) return qxadc::kNotSupported;
  const std::uint16_t arguments[] = {1, static_cast<std::uint16_t>(config.stop_bits & 0xF),
                                     static_cast<std::uint16_t>(config.baud),
                                     static_cast<std::uint16_t>(config.baud >> 16)};
  DeviceInfoBlock caller{};
  std::ranges::copy(arguments, caller.sync_words);
  return StatusOf(ForCommand().Setup(caller));
}

Status DriverModule::BufferUart(bool on) {
  if (!driver_->GetTraits().has_serial_port) return qxadc::kNotSupported;
  if (on) return StatusOf(serial_poller_.Start());
  serial_poller_.Stop();
  return kOk;
}

Status DriverModule::ReadUart(std::span<std::uint8_t> bytes, int& count) {
  if (!driver_->GetTraits().has_serial_port) return qxadc::kNotSupported;
  const std::optional<int> taken = serial_poller_.Read(bytes);
  count = taken.value_or(0);
  return taken ? kOk : qxadc::kNotReady;
}

DeviceInfoBlock DriverModule::Prepare(const DeviceInfoBlock& wanted) {
  const Traits traits = driver_->GetTraits();
  DeviceInfoBlock possible = wanted;
  for (int input = 0; input < qxadc::kMaxAdcChannels; ++input) {
    const bool is_coded = input < traits.coded_inputs;
    possible.gain_code[input] = is_coded ? std::min(possible.gain_code[input], traits.highest_gain_code) : 0;
    if (!is_coded || !traits.has_preamplifiers) possible.preamplifier_code[input] = 0;
  }
  DeviceInfoBlock next = driver_->GetData();
  qxadc::CopySettings(qxadc::WithSettings(traits.type, GetData(), possible), next);
  next.adc_transfer_blocks =
      BlocksIn(kLongestAdcTransferS, next.adc_rate_hz * next.adc_channel_count * next.adc_sample_words,
               next.adc_block_words, start_up_.adc_transfer_blocks);
  next.dac_transfer_blocks =
      BlocksIn(kLongestDacTransferS, DacWordsPerSecond(next), next.dac_block_words, start_up_.dac_transfer_blocks);
  if (start_up_.dac_buffer_words > 0) next.dac_buffer_words = DacBufferWords(start_up_, next);
  return next;
}

Status DriverModule::PutSettings(DeviceInfoBlock settings, Put put) {
  DeviceInfoBlock before = driver_->GetData();
  settings.change_counter = 0;  // One value of it is a request to some drivers.
  const Status status = StatusOf((put == Put::kLocally ? *driver_ : ForCommand()).PutInfo(settings, put));
  if (put != Put::kLocally) settings_are_due_ = status != kOk;
  if (status == kOk) return kOk;
  if (settings.digital_output != before.digital_output) lines_are_due_ = true;
  KeepSafer(settings, before);
  driver_->PutInfo(before, Put::kLocally);
  return status;
}

Status DriverModule::Tune() {
  const DeviceInfoBlock current = driver_->GetData();
  const DeviceInfoBlock next = Prepare(GetData());
  if (!HaveSameCodes(current, next)) return PutSettings(next, Put::kAsChange);
  const bool is_tuned = HaveSameTransfers(current, next) && current.adc_rate_hz == next.adc_rate_hz;
  return is_tuned ? kOk : PutSettings(next, Put::kLocally);
}

Status DriverModule::StartAnew(bool adc, bool dac, const DeviceInfoBlock* settings) {
  const DeviceInfoBlock before = driver_->GetData();
  ShowAsRunning({.adc = adc && before.adc_running, .dac = dac && before.dac_running});
  Status status = phase_ == Phase::kIdle ? kOk : StopBoth();
  if (status == kOk) status = settings ? PutSettings(*settings, Put::kAsChange) : Tune();
  if (status == kOk && dac) status = StartSide(Side::kDac);
  if (status == kOk && adc) status = StartSide(Side::kAdc);
  ShowAsRunning({});
  return status;
}

void DriverModule::ShowAsRunning(Restarts restarts) {
  const std::scoped_lock lock(restarts_mutex_);
  restarts_ = restarts;
}

Status DriverModule::StartSide(Side side) {
  // Also when the start fails: the module may have heard it.
  phase_ = side == Side::kDac && GetData().adc_channel_count > 0 ? Phase::kDacWaits : Phase::kTicking;
  dac_was_started_ |= side == Side::kDac;
  const Status status = StatusOf(ForCommand().Start(side));
  if (status == kOk) settings_are_due_ = false;  // They went with it.
  return status;
}

Status DriverModule::StopBoth() {
  // One that fails may have reached the module, and leaves out neither the other nor its own repetition.
  const Status dac = dac_was_started_ ? StatusOf(ForCommand().Stop(Side::kDac)) : kOk;
  const Status adc = StatusOf(ForCommand().Stop(Side::kAdc));
  if (dac != kOk || adc != kOk) return dac != kOk ? dac : adc;
  dac_was_started_ = false;
  phase_ = Phase::kIdle;
  return kOk;
}

Status DriverModule::StatusOf(StatusWord word) const {
  return word != 0 && driver_->Link() != qxadc::kLinkReady ? qxadc::kNotReady : static_cast<Status>(word);
}

}  // namespace qelora::drivers
