#include "drivers/ethlink/tezo.h"

#include "drivers/common/block_fields.h"
#include "drivers/common/calibration.h"

namespace qelora::drivers::ethlink {
namespace {

constexpr link::Profile kTezo{
    .version = "Driver LAN for Kalda-8 version 4.0.11 Jan 18 2013",
    .connection = qxadc::ConnectionKind::kNetwork,
    .layout = {.inputs = 8,
               .outputs = 1,
               .gain_codes = 32,
               .adc_mask_bits = 32,
               .other_mask_bits = 32,
               .paired_up_to = 4,
               .switches = SwitchForm::kFlagsAt176},
    .adc = {{0x200000, {8, 1, 64}, Size::Fixed(kMostAdcFrameWords)}, 64'512},
    .dac = {{0x100000, {8, 1, 64}, Size::Fixed(kMostDacFrameWords)}, 0x10000},
    .gaps = {.most_filled = 200,
             .survives_long_gap = true,
             .drops_number_0 = false,
             .numbers_from_0 = true,
             .drops_behind_long_gap = true},
    .drained_frames = 128,
    .stop_timeouts = 1,
    .set_inputs = 8,
    .adc_resolution_v = kUsualAdcResolutionV,
    .dac_resolution_v = kUsualDacResolutionV,
};

/// By identity word.
constexpr struct {
  std::uint32_t words;
  std::uint32_t most;
} kDacBuffers[] = {{100'000, 0}, {0x4000, 0x4000}, {0x40000, 0x40000}, {100'000, 0x80000}, {100'000, 0x80000}};

constexpr std::uint32_t kFirstLateRevision = 4;
constexpr std::uint16_t kFullModelBit = 1 << 1;
constexpr std::uint16_t kFirstCountWordWithFineAttenuator = 3;
constexpr std::uint16_t kOpenCoarseAttenuator = 0xFF00;
constexpr std::uint16_t kLeaveChangeCounter = 0xFFFF;

}  // namespace

Tezo::Tezo(link::Context context, Endpoint endpoint)
    : EthernetSlot(kTezo, std::move(context), std::move(endpoint), kPorts) {}

bool Tezo::IsOfFamily(std::uint32_t identity) const {
  return identity < std::size(kDacBuffers);
}

const char* Tezo::UsualName(const Info& block) const {
  const bool is_small = block.adc_channels <= kTezo.layout.paired_up_to;
  if (block.adc_mode == 0) return is_small ? "Lirra-4a" : "Lirra-8a";
  if (block.device_code & kFullModelBit) return is_small ? "Kalda-4a" : "Kalda-8a";
  return is_small ? "Kalda-4t" : "Kalda-8t";
}

bool Tezo::TakeAdcFrame(State& state, const AdcFrame& frame) {
  Info& block = state.block;
  // Frame 0 is told of only with the next.
  const bool is_first = block.flag == 0;
  if (is_first) block.adc_position = static_cast<std::int32_t>(state.adc_writer.Words() % block.adc_ring_words);
  const bool is_kept = EthernetSlot::TakeAdcFrame(state, frame);
  if (is_first && frame.number == 0) block.flag = block.adc_words = block.adc_position = 0;
  return is_kept;
}

bool Tezo::AcknowledgesDacFrames(const Info& block) const {
  return IsLateKind(block.device_kind);
}

void Tezo::AdjustRequest(const Info&, ParameterBlock& request) const {
  request.digital_input = request.differential_mask = 0;
}

void Tezo::TakeReply(const ParameterBlock& reply, Info& block) const {
  ReplyToBlock(kTezo.layout, reply, block);
  block.dac_option = reply.switches[3];
  block.master_sync = reply.switches[4];
  if (reply.kind == kKindLirra) block.adc_mode = 0;
  block.adc_block_words = kTezo.adc.block_words.start;
  block.dac_block_words = kTezo.dac.block_words.start;
  CountTransferWords(block);
}

void Tezo::SetStartValues(const ParameterBlock& reply, Info& block, Traits& traits) const {
  const bool is_lirra = reply.kind == kKindLirra;
  const bool has_attenuator = (block.device_code & kHasAttenuator) != 0;
  traits.rate_rule = is_lirra ? qxadc::RateRule::kDivider : qxadc::RateRule::kOfType;
  traits.adc_clock_hz = is_lirra ? 80e6 : 500'000;
  traits.dac_clock_hz = 80e6;
  traits.attenuator = has_attenuator ? Attenuator::kFactor : Attenuator::kNone;

  ResetChannels(kTezo.set_inputs, block);
  const bool is_coarse = has_attenuator && block.count_word < kFirstCountWordWithFineAttenuator;
  block.attenuator_code[0] = is_coarse ? kOpenCoarseAttenuator : kOpenAttenuator;
  block.attenuation[0] = has_attenuator ? block.attenuator_code[0] / kAttenuatorSteps : 1;
  block.adc_mode = is_lirra ? 0 : 2;
  block.adc_rate_code = is_lirra ? 320 : 160;
  block.dac_rate_code = is_lirra ? 320 : 3200;
  block.adc_rate_hz = block.dac_rate_hz = block.dac_clock_hz = block.dac_usual_rate_hz = is_lirra ? 250'000 : 25'000;
  block.adc_highest_rate_hz = is_lirra ? 500'000 : 50'000;
  block.adc_clock_hz = block.adc_external_clock_hz = 500'000;
  block.dac_external_clock_hz = is_lirra ? 500'000 : 200'000;
  block.dac_buffer_words = kDacBuffers[reply.kind].words;
  block.dac_buffer_words_most = kDacBuffers[reply.kind].most;
}

void Tezo::AdjustSettings(const Info& before, const Info& caller, Info& block) const {
  Slot::AdjustSettings(before, caller, block);
  block.differential_mask = before.differential_mask;
}

void Tezo::AdjustData(const Info& before, Info& block) const {
  EthernetSlot::AdjustData(before, block);
  KeepModeGroup(before, block);
}

bool Tezo::CountsChange(const Info& caller) const {
  return caller.change_counter != kLeaveChangeCounter;
}

bool Tezo::SendsSettings() const {
  return !is_streaming_ || IsLateKind(Block().device_kind);
}

StatusWord Tezo::SendNewSettings(Timeout t) {
  if (!SendsSettings()) return result::kOk;
  if (is_streaming_) return SendParameterBlock(Action::kUpdate, Action::kNone, t, result::kTimedOut + 0x100);
  settings_are_pending_ = false;
  return Slot::SendNewSettings(t);
}

StatusWord Tezo::StartAdc(Timeout t) {
  const StatusWord code = BeginStart(t, Block().adc_running);
  return code != 0 ? code : Slot::StartAdc(t);
}

StatusWord Tezo::StartDac(Timeout t) {
  const StatusWord code = BeginStart(t, Block().dac_running);
  return code != 0 ? code : EthernetSlot::StartDac(t);
}

StatusWord Tezo::BeginStart(Timeout t, bool runs_already) {
  if (settings_are_pending_ && IsLateRevision()) {
    if (const StatusWord code = SendParameterBlock(Action::kNone, Action::kNone, t, result::kTimedOut + 1)) return code;
  }
  is_streaming_ = true;
  settings_are_pending_ = false;
  return runs_already ? result::kNothingToStart : result::kOk;
}

StatusWord Tezo::StopAdc(Timeout t) {
  is_streaming_ = false;
  settings_are_pending_ = true;
  HaltAdc();
  const bool is_late = IsLateRevision();
  if (is_late) {
    if (const StatusWord code = SendParameterBlock(Action::kStop, Action::kStop, t, result::kTimedOut + 1)) return code;
  }
  Await(IsAdcIdle, t);
  AwaitDacIdle(t);
  const Action last = is_late ? Action::kNone : Action::kStop;
  return SendParameterBlock(last, last, t, result::kTimedOut + 3);
}

bool Tezo::IsLateRevision() const {
  return static_cast<std::uint32_t>(GetTraits().serial) >= kFirstLateRevision;
}

}  // namespace qelora::drivers::ethlink
