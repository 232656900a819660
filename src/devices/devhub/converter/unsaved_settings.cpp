#include "devices/devhub/converter/unsaved_settings.h"

#include <algorithm>
#include <cstring>

#include "server/pathctl/suite_files.h"
#include "server/shared/stored_settings.h"

namespace qelora::devhub::converter {
namespace {

using Block = UnsavedSettings::Block;

/// Empty while it is damaged. The server then goes by what it held before.
std::optional<std::vector<formats::DeviceConfig>> LoadFile() {
  return formats::LoadDevicesConfig(pathctl::ConfigPath(formats::kDevicesConfigName));
}

void CopyGains(const Block& from, Block& to) {
  std::memcpy(to.gain_code, from.gain_code, sizeof to.gain_code);
  std::memcpy(to.preamplifier_code, from.preamplifier_code, sizeof to.preamplifier_code);
}

}  // namespace

bool UnsavedSettings::Edit(const server::ServerInfoS& info, int type, int serial,
                           const std::function<void(Block&)>& change) {
  GiveBack(info);
  const std::optional<Identity> present = FindModule(info, type, serial);
  Block state;
  const auto make_change = [&](Block& block) {
    state = block;
    change(block);
  };
  if (!present || !OpenedModule(*present).Call(qxadc::AdcEditInfo, make_change)) return false;
  Module& module = modules_.try_emplace({type, serial}, Module{{state, state}, {state, state}}).first->second;
  module.confirmed.Repeat(state);
  Difference{module.open.to, module.open.from}.Repeat(state);
  module.open.Rebase(state);
  change(module.open.to);
  return true;
}

void UnsavedSettings::Confirm() {
  if (modules_.empty()) return;
  const auto file = LoadFile();
  for (auto& [identity, module] : modules_) {
    Block stored = module.confirmed.from;
    const auto* const device = file ? formats::FindDevice(*file, identity.first, identity.second) : nullptr;
    if (device) server::StoreSettings(*device, stored);
    module.confirmed.Rebase(stored);
    module.open.Repeat(module.confirmed.to);
    module.open.from = module.open.to;
  }
  std::erase_if(modules_, [](const auto& module) { return module.second.confirmed.IsNone(); });
}

void UnsavedSettings::Cancel(const server::ServerInfoS& info) {
  GiveBack(info);
  for (auto& [identity, module] : modules_) {
    Block kept = module.open.from;
    CopyGains(module.open.to, kept);
    const Difference undo{std::exchange(module.open.to, kept), kept};
    const std::optional<Identity> present = FindModule(info, identity.first, identity.second);
    if (present) OpenedModule(*present).Call(qxadc::AdcEditInfo, [&](Block& block) { undo.Repeat(block); });
  }
  Confirm();
}

void UnsavedSettings::GiveBack(const server::ServerInfoS& info) {
  if (server::InFileMode(info)) return;  // It gives out the settings when it is back.
  std::vector<Identity> listed = ModulesInUse(info);
  if (listed == listed_ || std::ranges::any_of(listed, IsGettingSettings)) return;
  const std::vector<Identity> before = std::exchange(listed_, std::move(listed));
  if (modules_.empty()) return;
  const auto file = LoadFile();
  for (auto& [identity, module] : modules_) {
    const auto [type, serial] = identity;
    const std::optional<Identity> present = FindModule(info, type, serial);
    if (!present) continue;
    const bool has_stayed = std::ranges::any_of(before, [&](const Identity& known) {
      return known.type == type && known.serial == serial && known.instance == present->instance;
    });
    const formats::DeviceConfig* const device = file ? formats::FindDevice(*file, type, serial) : nullptr;
    if (has_stayed && file && !device) continue;
    OpenedModule(*present).Call(qxadc::AdcEditInfo, [&](Block& block) {
      Block stored = has_stayed ? module.confirmed.from : block;
      if (device) server::StoreSettings(*device, stored);
      module.confirmed.Rebase(stored);
      module.open.Rebase(module.confirmed.to);
      module.confirmed.Repeat(block);
      module.open.Repeat(block);
    });
  }
}

bool UnsavedSettings::IsSaveDue(const server::ServerInfoS& info) const {
  return std::ranges::any_of(modules_, [&](const auto& module) {
    const auto [type, serial] = module.first;
    return !module.second.confirmed.IsNone() && FindModule(info, type, serial);
  });
}

std::optional<Block> UnsavedSettings::Wanted(const formats::DeviceConfig& stored) const {
  const auto module = modules_.find({stored.type, stored.serial});
  if (module == modules_.end()) return std::nullopt;
  Difference wanted = module->second.confirmed;
  Block block = wanted.from;
  server::StoreSettings(stored, block);
  wanted.Rebase(block);
  return wanted.IsNone() ? std::nullopt : std::optional(wanted.to);
}

bool UnsavedSettings::Difference::IsNone() const {
  Block block = from;
  Repeat(block);
  return std::memcmp(&block, &from, sizeof block) == 0;
}

void UnsavedSettings::Difference::Rebase(const Block& state) {
  Block changed = state;
  Repeat(changed);
  *this = {state, changed};
}

void UnsavedSettings::Difference::Repeat(Block& block) const {
  const auto repeat_bits = [&](std::uint32_t changed, auto... masks) {
    ((block.*masks = (block.*masks & ~changed) | (to.*masks & changed)), ...);
  };
  repeat_bits(from.adc_channel_mask ^ to.adc_channel_mask, &Block::adc_channel_mask);
  repeat_bits(from.differential_mask ^ to.differential_mask, &Block::differential_mask);
  // One supply has a bit in each.
  repeat_bits((from.icp_mask ^ to.icp_mask) | (from.icp_second_mode_mask ^ to.icp_second_mode_mask), &Block::icp_mask,
              &Block::icp_second_mode_mask);
  for (const auto codes : {&Block::gain_code, &Block::preamplifier_code}) {
    for (int input = 0; input < qxadc::kMaxAdcChannels; ++input) {
      if ((from.*codes)[input] != (to.*codes)[input]) (block.*codes)[input] = (to.*codes)[input];
    }
  }
  // A rate's code means something only in its mode.
  if (from.adc_mode != to.adc_mode || from.adc_rate_code != to.adc_rate_code) {
    block.adc_mode = to.adc_mode;
    block.adc_rate_code = to.adc_rate_code;
  }
  const auto repeat = [&](auto... fields) {
    ((from.*fields != to.*fields ? void(block.*fields = to.*fields) : void()), ...);
  };
  repeat(&Block::dac_rate_code, &Block::adc_external_start, &Block::adc_external_clock, &Block::dac_external_start,
         &Block::dac_external_clock, &Block::adc_external_clock_hz, &Block::dac_external_clock_hz, &Block::master_sync);
}

}  // namespace qelora::devhub::converter
