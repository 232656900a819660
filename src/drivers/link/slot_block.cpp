// The operations that exchange a slot's block with its caller and with the module.

#include <algorithm>

#include "drivers/common/block_fields.h"
#include "drivers/common/calibration.h"
#include "drivers/link/slot.h"
#include "qxadc/card_records.h"
#include "qxadc/device_type.h"
#include "qxadc/settings.h"

namespace qelora::drivers::link {
namespace {

/// The unit of the block's time stamps, which count from 1601.
using Ticks = std::chrono::duration<std::int64_t, std::ratio<1, 10'000'000>>;
constexpr std::chrono::seconds kFrom1601To1970{11'644'473'600};

void TakeDeviceWords(SwitchForm form, const ParameterBlock& reply, qxadc::DeviceInfoBlock& caller) {
  // A family whose flag word is the last of the switches has its own words in the first four.
  const bool in_switches = form == SwitchForm::kFlagsAt184;
  caller.first_device_word = in_switches ? reply.switches[1] << 16 | reply.switches[0] : reply.first_device_word;
  caller.second_device_word = in_switches ? reply.switches[3] << 16 | reply.switches[2] : reply.second_device_word;
  caller.current_counter = std::bit_cast<std::int64_t>(reply.time_stamp);
}

}  // namespace

Traits Slot::GetTraits() const {
  return state_.With([](const State& state) { return state.traits; });
}

Slot::Info Slot::Block() const {
  return state_.With([this](State& state) {
    Stamp(state.block);
    return state.block;
  });
}

StatusWord Slot::GetData(Info& caller) const {
  return WhileOpen(caller, [&](State& state) {
    const bool is_extended = caller.form_marker == kExtendedForm;
    Stamp(state.block);
    caller = state.block;
    caller.user_data_size = is_extended ? state.traits.serial : 0;
    caller.first_device_word = caller.second_device_word = 0;
    if (is_extended) TakeDeviceWords(profile_.layout.switches, state.reply, caller);
    return result::kOk;
  });
}

StatusWord Slot::PutData(Info& caller) {
  return WhileOpen(caller, [&](State& state) {
    Info& block = state.block;
    const Info before = std::exchange(block, caller);
    block.dsp_number = block.status = 0;
    CopyConstants(before, block);
    CopyLiveFields(before, block);
    block.adc_ring_words = before.adc_running ? before.adc_ring_words : profile_.adc.ring_words;
    block.dac_ring_words = before.dac_running ? before.dac_ring_words : profile_.dac.ring_words;
    block.adc_block_words = before.adc_block_words;
    block.dac_block_words = before.dac_block_words;
    TakeSizes(caller, block);
    AdjustData(before, block);
    return result::kOk;
  });
}

StatusWord Slot::GetInfo(Timeout t, Info& caller) {
  return InTurn(t, caller, [&](Timeout t) {
    qxadc::CardCommand frame = AsCommand(state_.With([this](State& state) { return BuildInformationRequest(state); }));
    if (const StatusWord code = QueryState(frame, t); code != 0) return code;
    state_.With([&](State& state) {
      ApplyDeviceReply(state, AsParameters(frame));
      caller = state.block;
    });
    return result::kOk;
  });
}

StatusWord Slot::PutInfo(Timeout t, Info& caller, Put put) {
  const auto merge = [&](State& state) {
    const StatusWord refusal = MergeSettings(caller, state.block);
    // Before the module hears of it, so that no reader takes samples of the new settings for the old.
    if (refusal == 0 && put == Put::kAsChange && CountsChange(caller)) ++state.block.change_counter;
    return refusal;
  };
  if (put == Put::kLocally) return WhileOpen(caller, merge);
  return InTurn(t, caller, [&](Timeout t) {
    const StatusWord refusal = state_.With(merge);
    return refusal != 0 ? refusal : SendNewSettings(t);
  });
}

StatusWord Slot::Flag(Timeout t, Info& caller) {
  Info unused{};
  const StatusWord code = GetInfo(t, unused);
  caller.flag = state_.With([](const State& state) { return std::bit_cast<std::int64_t>(state.reply.status_words); });
  return caller.status = code;
}

StatusWord Slot::StopDSP() {
  Info unused{};
  return WhileOpen(unused, [](State& state) {
    ForgetRun(state.block);
    return result::kOk;
  });
}

StatusWord Slot::SendNewSettings(Timeout t) {
  return SendParameterBlock(Action::kNone, Action::kNone, t, result::kTimedOut);
}

StatusWord Slot::SendParameterBlock(Action adc, Action dac, Timeout t, StatusWord base) {
  const bool stops = adc == Action::kStop && dac == Action::kStop;
  const ParameterBlock request = state_.With([&](State& state) {
    if (adc == Action::kStart || dac == Action::kStart) state.run = Run::kForUs;
    state.dac_may_play |= dac == Action::kStart;
    return BuildParameterBlock(state, adc, dac);
  });
  if (!stops) LeaveStop();
  qxadc::CardCommand frame = AsCommand(request);
  const Fault fault = Exchange(frame, t);
  if (fault == Fault::kNone && stops) state_.With(NoteStopped);
  if (fault == Fault::kNone) DropStopUnlessOn();
  if (fault != Fault::kNone) {
    state_.With([](State& state) {
      state.settings_have_failed = state.answers_due > 0;
      if (!state.settings_have_failed) ++state.block.change_counter;  // The answer has just come.
    });
  }
  return ResultOf(fault, base);
}

void Slot::LeaveStop(std::uint32_t lines) {
  if (!context_.stop_keeper) return;
  const std::optional<ParameterBlock> stop = state_.With([&](const State& state) -> std::optional<ParameterBlock> {
    if (!IsOn(state) && lines == 0) return std::nullopt;
    ParameterBlock stop = MakeParameterBlock(state, Action::kStop, Action::kStop);
    stop.digital_output = 0;  // Nobody else could control what hangs on it.
    return stop;
  });
  if (!stop) return;
  const QByteArray bytes = OnWire(AsCommand(*stop));
  CommandSocket().Lend([&](int connection) { context_.stop_keeper->Keep(*this, connection, bytes); });
}

void Slot::DropStopUnlessOn() const {
  if (!state_.With(IsOn)) DropStop();
}

void Slot::DropStop() const {
  if (context_.stop_keeper) context_.stop_keeper->Drop(*this);
}

std::vector<qxadc::CardCommand> Slot::FirstCommands() {
  return state_.With([this](State& state) {
    std::vector<qxadc::CardCommand> commands;
    if (MayStream(state)) commands.push_back(AsCommand(BuildParameterBlock(state, Action::kStop, Action::kStop)));
    commands.push_back(AsCommand(BuildParameterBlock(state, Action::kNone, Action::kNone)));
    return commands;
  });
}

ParameterBlock Slot::BuildInformationRequest(State& state) const {
  Stamp(state.block);
  BuildParameterBlock(state, Action::kNone, Action::kNone);
  state.parameters.code = Command::kQueryState;
  return state.parameters;
}

ParameterBlock Slot::BuildParameterBlock(State& state, Action adc, Action dac) const {
  return state.parameters = MakeParameterBlock(state, adc, dac);
}

ParameterBlock Slot::MakeParameterBlock(const State& state, Action adc, Action dac) const {
  ParameterBlock request = BlockToSettings(profile_.layout, state.block);
  request.adc_action = adc;
  request.dac_action = dac;
  request.dac_buffer_words = state.block.dac_buffer_words;
  request.time_stamp[0] = static_cast<std::uint32_t>(state.block.current_counter);
  request.time_stamp[1] = static_cast<std::uint32_t>(state.block.current_counter >> 32);
  AdjustRequest(state.block, request);
  return request;
}

void Slot::Stamp(Info& block) const {
  const Ticks since_1970 = std::chrono::floor<Ticks>(context_.clock.WallNow().time_since_epoch());
  block.current_counter = (since_1970 + kFrom1601To1970).count();
  block.counter_frequency_hz = Ticks::period::den;
}

void Slot::ApplyDeviceReply(State& state, const ParameterBlock& reply) const {
  state.parameters = state.reply = reply;
  TakeReply(reply, state.block);
  state.block.first_device_word = 0;
}

void Slot::Identify(State& state, const ParameterBlock& reply, bool is_first) {
  Info& block = state.block;
  if (is_first) {
    SetFirstValues(state, reply);
  } else {
    // What was left unplayed must not be heard at the next start.
    std::fill_n(dac_ring_.As<std::int16_t>(), profile_.dac.ring_words, 0);
    // A module that has lost its power has them off, and whoever held them may have given up since.
    block.digital_output &= reply.digital_output | ~state.held_lines();
  }
  block.status = 0;
  ++block.change_counter;
  SetDriverVersion(profile_.version, block);
  state.traits.serial = static_cast<std::int32_t>(reply.serial);
  block.sync_words[3] = static_cast<std::uint16_t>(reply.serial);
  block.device_kind = static_cast<std::uint16_t>(reply.kind);
}

void Slot::SetFirstValues(State& state, const ParameterBlock& reply) const {
  const SettingsLayout& layout = profile_.layout;
  Info& block = state.block;
  block.adc_channels =
      reply.adc_channels >= 1 && reply.adc_channels <= layout.inputs ? reply.adc_channels : layout.inputs;
  block.dac_outputs =
      reply.dac_outputs >= 1 && reply.dac_outputs <= layout.outputs ? reply.dac_outputs : layout.outputs;
  block.adc_channel_mask = block.dac_channel_mask = 1;
  SetSizes(profile_.adc, profile_.dac, block);
  ApplyDeviceReply(state, reply);
  SetSizes(profile_.adc, profile_.dac, block);

  block.adc_present = reply.adc_present;
  block.dac_present = reply.dac_present;
  block.device_code = reply.device_code;
  block.connection_kind = profile_.connection;
  block.adc_channel_mask = qxadc::LowBits(block.adc_channels);
  block.icp_second_mode_mask = 0;
  block.dac_channel_mask = block.dac_present != 0;
  block.adc_options[0] = block.dac_option = block.master_sync = 1;
  block.adc_bits = block.dac_bits = 16;
  block.adc_sample_words = block.dac_sample_words = 1;
  block.digital_lines = 8;
  block.adc_resolution_v = WrittenOr(reply.adc_resolution_v, profile_.adc_resolution_v);
  block.dac_resolution_v = WrittenOr(reply.dac_resolution_v, profile_.dac_resolution_v);
  TakeChannelResolutions(reply, block.adc_channels <= layout.paired_up_to, block);
  state.traits = {.type = context_.type, .coded_inputs = layout.gain_codes};
  SetStartValues(reply, block, state.traits);
  CountChannels(layout, block);

  const bool is_recorder = (block.device_code & qxadc::kHasRecorder) != 0 ||
                           (context_.type == qxadc::kTypeOltra && reply.kind == kKindOltraRecorder);
  if (is_recorder) state.run = Run::kOfItsOwn;
}

StatusWord Slot::MergeSettings(Info& caller, Info& block) const {
  const StatusWord refusal = CheckMasks(caller, block, result::kOutOfRange, result::kBadDacMask);
  if (refusal != 0) return refusal;
  const Info before = block;
  TakeChannelsAndSwitches(profile_.layout, profile_.set_inputs, caller, block);
  CountChannels(profile_.layout, block);
  TakeSizes(caller, block);
  AdjustSettings(before, caller, block);
  return result::kOk;
}

void Slot::AdjustSettings(const Info& before, const Info& caller, Info& block) const {
  KeepModeGroup(before, block);
  if (IsLateKind(block.device_kind)) {
    block.dac_buffer_words = std::clamp<std::uint32_t>(caller.dac_buffer_words, 0x400, 0x80000);
  }
}

void Slot::TakeSizes(Info& caller, Info& block) const {
  const auto hold = [](std::uint16_t& value, const Size& size, std::uint32_t most = 0xFFFF) {
    return value = std::min(size.Hold(value), most);
  };
  const std::uint32_t most_frames = profile_.set_transfer_frames_most;
  block.adc_transfer_blocks = hold(caller.adc_transfer_blocks, profile_.adc.transfer_blocks, most_frames);
  block.dac_transfer_blocks = hold(caller.dac_transfer_blocks, profile_.dac.transfer_blocks, most_frames);
  if (profile_.sets_frame_words) {
    block.adc_block_words = hold(caller.adc_block_words, profile_.adc.block_words) & ~1;
    block.dac_block_words = hold(caller.dac_block_words, profile_.dac.block_words) & ~1;
  }
  CountTransferWords(block);
}

void Slot::ResetChannels(int inputs, Info& block) {
  drivers::ResetChannels(inputs, 0, block);
  block.adc_external_start = block.adc_external_clock = 0;
  block.digital_input = block.digital_output = block.digital_output_enable = 0;
}

}  // namespace qelora::drivers::link
