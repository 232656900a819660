#include "devices/devhub/converter/device.h"

#include <algorithm>

#include "qxadc/device_type.h"
#include "qxadc/settings.h"

namespace qelora::devhub::converter {
namespace {

constexpr int kMostListedRates = 100;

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

void device::Attach(Control* control, const Identity& identity) {
  control_ = control;
  identity_ = identity;
}

device::Side device::DacSide() const {
  return identity_.dac_module ? Side(~*identity_.dac_module) : std::nullopt;
}

std::vector<int> device::Sides() const {
  std::vector sides{identity_.module};
  if (const Side dac = DacSide()) sides.push_back(*dac);
  return sides;
}

float device::Frequency(Side side) const {
  return control_ && side ? std::max(control_->GetFrequency(*side), 0.f) : 0;
}

void device::SetFrequency(Side side, float rate_hz) {
  if (control_ && side && rate_hz > 0) control_->SetFrequency(*side, rate_hz);
}

std::vector<float> device::Frequencies(Side side) const {
  std::vector<float> rates_hz;
  for (int index = 0; control_ && side && index < kMostListedRates; ++index) {
    const float rate_hz = control_->GetNextFreq(*side, index);
    if (rate_hz == 0) break;
    rates_hz.push_back(rate_hz);
  }
  return rates_hz;
}

int device::digital_lines() const {
  return control_ ? std::max(control_->GetDigBits(identity_.module), 0) : 0;
}

device::Lines device::ReadLines(int (Control::*getter)(int)) const {
  const int word = digital_lines() > 0 ? (control_->*getter)(identity_.module) : -1;
  return word >= 0 ? Lines(word) : std::nullopt;
}

void device::WriteLines(int (Control::*setter)(int, int), Lines present, std::uint32_t flags, std::uint32_t mask,
                        LineEdits& edits) {
  if (!present) return;
  (control_->*setter)(identity_.module, static_cast<int>((*present & ~mask) | (flags & mask)));
  edits = {edits.lines | mask, (edits.flags & ~mask) | (flags & mask)};
}

void device::set_digital_outputs(std::uint32_t flags, std::uint32_t mask) {
  WriteLines(&Control::SetDigOutput, digital_outputs(), flags, mask, output_edits_);
}

void device::set_digital_output_enables(std::uint32_t flags, std::uint32_t mask) {
  WriteLines(&Control::SetDigOutEnable, digital_output_enables(), flags, mask, enable_edits_);
}

int device::connection_kind() const {
  if (identity_.serial == 0) return kNoSerialConnection;
  return OpenedModule(identity_).Get<int>(qxadc::QxGetTypeConnection).value_or(0);
}

bool device::has_icp() const {
  return OpenedModule(identity_).Get<int>(qxadc::QxFindHCPADC) == 1;
}

bool device::has_differential() const {
  return identity_.type == qxadc::kTypeOltra || identity_.type == qxadc::kTypePavla;
}

bool device::has_sync() const {
  const int type = identity_.type;
  return type == qxadc::kTypeKalda || type == qxadc::kTypeLirra || type == qxadc::kTypeQuenta;
}

std::optional<qxadc::DeviceInfoBlock> device::read_settings() const {
  auto block = OpenedModule(identity_).Get<qxadc::DeviceInfoBlock>(qxadc::QxGetData);
  if (block && blinker_) blinker_->PutBack(*block);
  return block;
}

std::optional<device::Status> device::read_status() const {
  const auto block = OpenedModule(identity_).Get<qxadc::DeviceInfoBlock>(qxadc::QxGetInfo);
  if (!block) return std::nullopt;
  return Status{.has_gps = (block->device_code & qxadc::kHasGps) != 0,
                .time_s = static_cast<std::uint32_t>(block->device_clock_s),
                .synchronised = block->clock_synchronised != 0,
                .pulses = block->clock_status & 0xFF,
                .satellites = block->satellites};
}

std::optional<qxadc::PtpSettings> device::read_ptp() const {
  return OpenedModule(identity_).Get<qxadc::PtpSettings>(qxadc::QxReadSettingsPTP);
}

bool device::save_ptp(const qxadc::PtpSettings& settings) {
  return OpenedModule(identity_).Call(qxadc::QxSaveSettingsPTP, &settings);
}

std::optional<qxadc::EthernetSettings> device::read_network() const {
  return OpenedModule(identity_).Get<qxadc::EthernetSettings>(qxadc::QxReadSettingsEthernet);
}

bool device::save_network(qxadc::EthernetSettings settings) {
  const auto present = read_network();
  if (!present) return false;
  settings.port = present->port;
  settings.mac = present->mac;
  settings.own_word = present->own_word;
  return OpenedModule(identity_).Call(qxadc::QxSaveSettingsEthernet, &settings);
}

device::Sync device::sync_state() const {
  const auto is_on = [this](int side, dataport::TriggerSetting setting) {
    int value = 0;
    if (control_) control_->Triger(side, -setting, &value, nullptr);
    return value == 1;
  };
  if (is_on(identity_.module, dataport::kMasterSync)) return {.master = true};
  return {.slave = std::ranges::all_of(Sides(), [&](int side) {
            return is_on(side, dataport::kExternalStart) && is_on(side, dataport::kExternalClock);
          })};
}

bool device::set_sync(Sync wanted) {
  const auto block = read_settings();
  if (!control_ || !has_sync() || !block) return false;
  SyncClocks clocks = SyncClocksOf(identity_.type, block->adc_mode);
  int external = wanted.master || wanted.slave;
  int master = wanted.master;
  for (const int side : Sides()) {
    const bool is_adc = side == identity_.module;
    control_->Triger(side, dataport::kExternalStart, &external, nullptr);
    control_->Triger(side, dataport::kExternalClock, &external, nullptr);
    control_->Triger(side, dataport::kExternalClockRate, nullptr, is_adc ? &clocks.adc_hz : &clocks.dac_hz);
    if (is_adc) control_->Triger(side, dataport::kMasterSync, &master, nullptr);
  }
  return sync_state() == wanted;  // `Triger` tells of no failure.
}

void device::blink() {
  if (!control_ || blinking_) return;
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

device::clipboard device::copy() const {
  return {adc_frequency(), dac_frequency(), digital_outputs(), digital_output_enables(), output_edits_, enable_edits_};
}

void device::paste(const clipboard& record) {
  // A rate need not be one that asking for it would give.
  if (record.adc_frequency != adc_frequency()) set_adc_frequency(record.adc_frequency);
  if (record.dac_frequency != dac_frequency()) set_dac_frequency(record.dac_frequency);
  const auto since = [](const LineEdits& before, const LineEdits& now) {
    return (now.lines & ~before.lines) | (now.flags ^ before.flags);
  };
  const std::uint32_t lines = since(record.output_edits, output_edits_) | since(record.enable_edits, enable_edits_);
  if (lines == 0) return;
  if (record.outputs) set_digital_outputs(*record.outputs, lines);
  if (record.output_enables) set_digital_output_enables(*record.output_enables, lines);
  output_edits_ = record.output_edits;
  enable_edits_ = record.enable_edits;
}

}  // namespace qelora::devhub::converter
