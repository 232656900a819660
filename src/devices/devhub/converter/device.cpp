#include "devices/devhub/converter/device.h"

#include <algorithm>

#include "platform/waiting.h"
#include "qxadc/client.h"
#include "qxadc/device_type.h"
#include "qxadc/rates.h"
#include "qxadc/settings.h"

namespace qelora::devhub::converter {
namespace {

constexpr int kMostListedRates = 100;
/// For which the server may be giving out stored settings.
constexpr std::chrono::milliseconds kLongestGiving{200};
constexpr std::chrono::milliseconds kPollStep{1};

/// The clocks that modules give each other over the digital port.
struct SyncClocks {
  float adc_hz;
  float dac_hz;
};

SyncClocks SyncClocksOf(int type, int adc_mode) {
  if (type == qxadc::kTypeQuenta) {
    const float clock_hz = adc_mode < 2 ? 12'800'000 : 12'288'000;
    return {clock_hz, clock_hz};
  }
  return {type == qxadc::kTypeLirra && adc_mode == 0 ? 1'000'000.f : 500'000.f, 100'000};
}

}  // namespace

void device::Attach(Control* control, const Identity& identity, UnsavedSettings* unsaved) {
  control_ = control;
  unsaved_ = unsaved;
  identity_ = identity;
}

std::optional<Identity> device::Present() const {
  // While it blinks, the server has let go of it.
  if (!control_ || blinker_) return IsStillThere(identity_) ? std::optional(identity_) : std::nullopt;
  return FindModule(control_->PointAllInfo(), identity_.type, identity_.serial);
}

std::optional<int> device::place() const {
  const std::optional<Identity> present = control_ ? Present() : std::nullopt;
  return present ? std::optional(present->module) : std::nullopt;
}

device::Side device::DacSide() const {
  const std::optional<Identity> present = control_ ? Present() : std::nullopt;
  return present && present->dac_module ? Side(~*present->dac_module) : std::nullopt;
}

std::vector<int> device::Sides() const {
  std::vector<int> sides;
  for (const Side side : {Side(place()), DacSide()}) {
    if (side) sides.push_back(*side);
  }
  return sides;
}

float device::Frequency(Side side) const {
  return side ? std::max(control_->GetFrequency(*side), 0.f) : 0;
}

void device::set_adc_frequency(float rate_hz) {
  auto wanted = read_settings();
  if (!wanted || !(rate_hz > 0)) return;
  qxadc::SetNearestAdcCodes(type(), rate_hz, *wanted);
  Edit([&](qxadc::DeviceInfoBlock& block) {
    block.adc_mode = wanted->adc_mode;
    block.adc_rate_code = wanted->adc_rate_code;
  });
}

void device::set_dac_frequency(float rate_hz) {
  if (!DacSide() || !(rate_hz > 0)) return;
  Edit([=](qxadc::DeviceInfoBlock& block) {
    block.dac_rate_code = qxadc::NearestDacDivider(rate_hz, block.dac_clock_hz);
  });
}

std::vector<float> device::Frequencies(Side side) const {
  std::vector<float> rates_hz;
  for (int index = 0; side && index < kMostListedRates; ++index) {
    const float rate_hz = control_->GetNextFreq(*side, index);
    if (rate_hz == 0) break;
    rates_hz.push_back(rate_hz);
  }
  return rates_hz;
}

int device::digital_lines() const {
  const std::optional<int> module = place();
  return module ? std::max(control_->GetDigBits(*module), 0) : 0;
}

device::Lines device::ReadLines(int (Control::*getter)(int)) const {
  const std::optional<int> module = place();
  const int word = module && control_->GetDigBits(*module) > 0 ? (control_->*getter)(*module) : -1;
  return word >= 0 ? Lines(word) : std::nullopt;
}

void device::NoteLines(LineEdits PortEdits::*word, std::uint32_t before, std::uint32_t flags, std::uint32_t mask) {
  if (!unsaved_) return;
  LineEdits& replaced = replaced_.*word;
  replaced.flags |= before & mask & ~replaced.lines;
  replaced.lines |= mask;
  PortEdits port = port_edits();
  LineEdits& edits = port.*word;
  edits = {edits.lines | mask, (edits.flags & ~mask) | (flags & mask)};
  unsaved_->SetPort(type(), serial(), port);
}

std::uint32_t device::OwnedOutputs() const {
  const std::optional<Identity> present = Present();
  const auto state = present ? qxadc::client::State({present->type, present->dsp}) : std::nullopt;
  return state ? state->owned_lines : 0;
}

void device::ForgetEndedPrograms() {
  const std::uint32_t ended = overruled_ & ~OwnedOutputs();
  replaced_.outputs.flags &= ~ended;
  overruled_ &= ~ended;
}

void device::set_digital_outputs(std::uint32_t flags, std::uint32_t mask) {
  const std::optional<int> module = place();
  const Lines present = digital_outputs();
  if (!module || !present) return;
  ForgetEndedPrograms();
  // One by one, as a program may be switching another one, such as a heater's, at this moment.
  int code = dataport::Code::kOk;
  for (int line = 0, lines = digital_lines(); line < lines && code == dataport::Code::kOk; ++line) {
    if ((mask >> line & 1) == 0) continue;
    code = flags >> line & 1 ? control_->SetBitDigOutput(*module, line) : control_->ClrBitDigOutput(*module, line);
  }
  NoteLines(&PortEdits::outputs, *present, flags, mask);
  overruled_ |= mask & ~flags & OwnedOutputs();
}

void device::leave_outputs_to_programs() {
  const Lines present = digital_outputs();
  if (!unsaved_ || !present) return;
  PortEdits port = port_edits();
  const std::uint32_t programs = replaced_.outputs.lines & port.outputs.flags & (~*present | OwnedOutputs());
  port.outputs = {port.outputs.lines & ~programs, port.outputs.flags & ~programs};
  unsaved_->SetPort(type(), serial(), port);
}

void device::set_digital_output_enables(std::uint32_t flags, std::uint32_t mask) {
  const Lines present = digital_output_enables();
  if (!present) return;
  Open().Call(server::SetLineOutputs, flags, mask);
  NoteLines(&PortEdits::enables, *present, flags, mask);
}

int device::connection_kind() const {
  if (identity_.serial == 0) return kNoSerialConnection;
  return Open().Get<int>(qxadc::QxGetTypeConnection).value_or(0);
}

bool device::has_icp() const {
  if (const auto answer = Open().Get<int>(qxadc::QxFindHCPADC)) has_icp_ = *answer == 1;
  return has_icp_;
}

bool device::has_differential() const {
  return identity_.type == qxadc::kTypeOltra || identity_.type == qxadc::kTypePavla;
}

bool device::has_sync() const {
  const int type = identity_.type;
  return type == qxadc::kTypeKalda || type == qxadc::kTypeLirra || type == qxadc::kTypeQuenta;
}

bool device::Edit(const std::function<void(qxadc::DeviceInfoBlock&)>& change) {
  if (!control_ || !unsaved_ || !(last_settings_ || read_settings())) return false;
  unsaved_->Edit(control_->PointAllInfo(), type(), serial(), *last_settings_, change);
  return true;
}

void device::CancelEdits() {
  if (control_ && unsaved_) unsaved_->Cancel(control_->PointAllInfo());
}

std::optional<qxadc::DeviceInfoBlock> device::read_settings() const {
  std::optional<qxadc::DeviceInfoBlock> block;
  const auto read = [&] { block = Open().Get<qxadc::DeviceInfoBlock>(qxadc::QxGetData); };
  if (control_ && unsaved_ && !blinker_) {
    const auto is_complete = [&] {
      const std::optional<Identity> present = Present();
      unsaved_->GiveBack(control_->PointAllInfo());
      read();
      return !present || (!IsGettingSettings(*present) && Present() == present);
    };
    platform::PollUntil(is_complete, kLongestGiving, kPollStep);
  } else {
    read();
  }
  if (block && blinker_) blinker_->PutBack(*block);
  if (block) last_settings_ = block;
  return block;
}

std::optional<device::Status> device::read_status() const {
  const auto block = Open().Get<qxadc::DeviceInfoBlock>(qxadc::QxGetInfo);
  if (!block) return std::nullopt;
  return Status{.has_gps = (block->device_code & qxadc::kHasGps) != 0,
                .time_s = static_cast<std::uint32_t>(block->device_clock_s),
                .synchronised = block->clock_synchronised != 0,
                .pulses = block->clock_status & 0xFF,
                .satellites = block->satellites};
}

std::optional<qxadc::PtpSettings> device::read_ptp() const {
  return Open().Get<qxadc::PtpSettings>(qxadc::QxReadSettingsPTP);
}

bool device::save_ptp(const qxadc::PtpSettings& settings) {
  return Open().Call(qxadc::QxSaveSettingsPTP, &settings);
}

std::optional<qxadc::EthernetSettings> device::read_network() const {
  return Open().Get<qxadc::EthernetSettings>(qxadc::QxReadSettingsEthernet);
}

bool device::save_network(qxadc::EthernetSettings settings) {
  const auto present = read_network();
  if (!present) return false;
  settings.port = present->port;
  settings.mac = present->mac;
  settings.own_word = present->own_word;
  return Open().Call(qxadc::QxSaveSettingsEthernet, &settings);
}

device::Sync device::sync_state() const {
  const auto is_on = [this](int side, dataport::TriggerSetting setting) {
    int value = 0;
    control_->Triger(side, -setting, &value, nullptr);
    return value == 1;
  };
  const std::vector<int> sides = Sides();
  if (sides.empty()) return {};
  if (is_on(sides.front(), dataport::kMasterSync)) return {.master = true};
  return {.slave = std::ranges::all_of(sides, [&](int side) {
            return is_on(side, dataport::kExternalStart) && is_on(side, dataport::kExternalClock);
          })};
}

bool device::set_sync(Sync wanted) {
  const auto present = read_settings();
  if (!control_ || !has_sync() || !present) return false;
  const SyncClocks clocks = SyncClocksOf(identity_.type, present->adc_mode);
  const bool is_external = wanted.master || wanted.slave;
  const bool has_dac = DacSide().has_value();
  const bool is_set = Edit([&](qxadc::DeviceInfoBlock& block) {
    block.adc_external_start = is_external;
    block.adc_external_clock = is_external;
    block.adc_external_clock_hz = clocks.adc_hz;
    block.master_sync = wanted.master;
    if (!has_dac) return;
    block.dac_external_start = is_external;
    block.dac_external_clock = is_external;
    block.dac_external_clock_hz = clocks.dac_hz;
  });
  return is_set && sync_state() == wanted;
}

void device::blink() {
  const std::optional<Identity> present = control_ && !blinking_ ? Present() : std::nullopt;
  if (!present) return;
  identity_ = *present;
  control_->Stop();
  blinker_ = std::make_unique<blinker>(identity_);
  blinking_ = true;
}

void device::stop_blink() {
  if (!blinker_) return;
  blinker_.reset();
  control_->Start();
  blinking_ = false;
}

device::clipboard device::copy() {
  replaced_ = {};
  overruled_ = 0;
  return port_edits();
}

void device::paste(const clipboard& record) {
  // A line that the user has switched back may be a program's by now.
  const auto changed = [](const LineEdits& before, const LineEdits& now) {
    return before.lines & now.lines & (before.flags ^ now.flags);
  };
  ForgetEndedPrograms();
  const PortEdits before = std::exchange(replaced_, {});
  const PortEdits now = port_edits();
  const std::uint32_t outputs = changed(before.outputs, now.outputs);
  const std::uint32_t enables = changed(before.enables, now.enables);
  if (outputs != 0) set_digital_outputs(before.outputs.flags, outputs);
  if (enables != 0) set_digital_output_enables(before.enables.flags, enables);
  if (unsaved_) unsaved_->SetPort(type(), serial(), record);
}

}  // namespace qelora::devhub::converter
