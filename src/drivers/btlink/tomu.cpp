#include "drivers/btlink/tomu.h"

#include "qxadc/settings.h"

namespace qelora::drivers::btlink {
namespace {

using namespace std::chrono_literals;

constexpr link::Profile kTomu{
    .version = "Driver BTH for ADC Tomu version 4.0.11 ",
    .connection = qxadc::ConnectionKind::kBluetooth,
    .layout = {.gain_codes = 32,
               .adc_mask_bits = 32,
               .other_mask_bits = 32,
               .paired_up_to = 8,
               .switches = SwitchForm::kSeparateWords,
               .least_block_words = 1,
               .reads_mode = false,
               .reads_clock_status = false},
    .adc = kStreamSizes,
    .dac = kStreamSizes,
    .gaps = kGaps,
    .drained_frames = kDrainedFrames,
    .set_inputs = 16,
    .adc_resolution_v = 0.0002325439453125,
    .dac_resolution_v = 7.62939453125e-05,
};

constexpr double kTomuClockHz = 96e6;
constexpr Timeout kPatienceForLastAnswer = 20s;
constexpr Timeout kCheckTimeout = 2s;
constexpr Timeout kSettingsTimeout = 3s;
constexpr Timeout kStartTimeout = 1s;
constexpr auto kPauseInRestoring = 50ms;

}  // namespace

Tomu::Tomu(link::Context context, Radio& radio, DeviceAddress device)
    : BluetoothSlot(kTomu, "Oltra", std::move(context), radio, device) {}

StatusWord Tomu::Open() {
  const StatusWord code = BluetoothSlot::Open();
  if (code == 0) StartWorker([this] { BthWatchdogThread(); });
  return code;
}

void Tomu::AdjustRequest(const Info&, ParameterBlock& request) const {
  request.digital_input = 0;
}

void Tomu::TakeReply(const ParameterBlock& reply, Info& block) const {
  BluetoothSlot::TakeReply(reply, block);
  if (block.adc_channels > kTomu.layout.paired_up_to) return;
  const std::uint32_t paired_inputs = qxadc::LowBits(kTomu.layout.paired_up_to);
  block.adc_channel_mask &= paired_inputs;
  block.icp_mask &= paired_inputs;
  block.icp_second_mode_mask &= paired_inputs;
  CountChannels(kTomu.layout, block);
}

void Tomu::SetStartValues(const ParameterBlock& reply, Info& block, Traits& traits) const {
  BluetoothSlot::SetStartValues(reply, block, traits);
  ResetChannels(kTomu.set_inputs, block);
  const bool has_attenuator = (block.device_code & kHasAttenuator) != 0;
  traits.attenuator = has_attenuator ? Attenuator::kFactor : Attenuator::kNone;
  for (int output = 0; output < kTomu.layout.outputs; ++output) {
    block.attenuator_code[output] = has_attenuator ? kOpenAttenuator : 1;
    block.attenuation[output] = has_attenuator ? kOpenAttenuator / kAttenuatorSteps : 1;
  }
  block.adc_channel_mask = 1;
  block.digital_lines = 14;
  block.adc_highest_rate_hz = block.dac_external_clock_hz = 500'000;
  block.adc_clock_hz = block.adc_external_clock_hz = block.dac_clock_hz = kTomuClockHz;
  traits.adc_clock_hz = traits.dac_clock_hz = kTomuClockHz;
  block.adc_rate_code = 19'200;
  block.dac_rate_code = 9'600;
}

void Tomu::BeforeLoss(const Info& block) {
  if (!block.adc_running) return;
  resumes_adc_ = true;
  resumes_dac_ = block.dac_running;
}

void Tomu::BthWatchdogThread() {
  while (!HasClosed()) {
    const bool is_lost = Await([](const State& state) { return state.is_reconnecting; }, 4 * context_.timeouts.Open());
    const bool works = is_lost ? RestoreModule() : CheckModule();
    if (!works && !HasClosed()) DropLink();
  }
}

bool Tomu::CheckModule() {
  if (LeavesModuleAlone()) return true;
  Await([](const State& state) { return state.answers_due == 0; }, kPatienceForLastAnswer);
  Info unused{};
  return GetInfo(kCheckTimeout, unused) == 0;
}

bool Tomu::RestoreModule() {
  if (!Await([](const State& state) { return state.command_link_up; }, 2 * context_.timeouts.Open())) return false;
  Pause(kPauseInRestoring);
  Info caller = Block();
  caller.selector = 0;
  if (PutInfo(kSettingsTimeout, caller) != 0) return false;
  const bool resumes = state_.Change([this](State& state) {
    if (resumes_adc_) state.block.dac_running = resumes_dac_;
    if (resumes_adc_) state.block.dac_position = 0;
    return resumes_adc_;
  });
  if (resumes && Start(kStartTimeout, caller) != 0) return false;
  Pause(kPauseInRestoring);
  Announce([this](State& state) {
    if (state.command_link_up) state.is_reconnecting = resumes_adc_ = false;
  });
  return true;
}

}  // namespace qelora::drivers::btlink
