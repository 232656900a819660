#include "devices/devhub/converter/unsaved_settings.h"

#include <cstring>

#include "devices/devhub/converter/identity.h"

namespace qelora::devhub::converter {

void UnsavedSettings::Add(int type, int serial, const Block& before, const Block& after) {
  Block repeated = before;
  Repeat({before, after}, repeated);
  if (std::memcmp(&repeated, &before, qxadc::kSettingsBytes) == 0) return;
  modules_[{type, serial}].edits.push_back({before, after});
}

void UnsavedSettings::GiveBack(const server::ServerInfoS& info, std::span<const formats::DeviceConfig> file) {
  for (auto& [identity, module] : modules_) {
    const auto [type, serial] = identity;
    const std::optional<Identity> present = FindModule(info, type, serial);
    const bool has_stayed = std::exchange(module.is_there, present.has_value()) && present;
    if (!present || (has_stayed && !formats::FindDevice(file, type, serial))) continue;
    const OpenedModule opened(*present);
    const auto block = opened.Get<Block>(qxadc::AdcGetInfo);
    if (!block) continue;
    Block wanted = *block;
    for (const Edit& edit : module.edits) Repeat(edit, wanted);
    if (std::memcmp(&wanted, &*block, qxadc::kSettingsBytes) != 0) opened.Call(qxadc::AdcPutInfo, &wanted);
  }
}

void UnsavedSettings::Repeat(const Edit& edit, Block& block) {
  const auto& [before, after] = edit;
  for (const auto mask :
       {&Block::adc_channel_mask, &Block::icp_mask, &Block::icp_second_mode_mask, &Block::differential_mask}) {
    const std::uint32_t changed = before.*mask ^ after.*mask;
    block.*mask = (block.*mask & ~changed) | (after.*mask & changed);
  }
  for (const auto codes : {&Block::gain_code, &Block::preamplifier_code}) {
    for (int input = 0; input < qxadc::kMaxAdcChannels; ++input) {
      if ((before.*codes)[input] != (after.*codes)[input]) (block.*codes)[input] = (after.*codes)[input];
    }
  }
  // A rate's code means something only in its mode.
  if (before.adc_mode != after.adc_mode || before.adc_rate_code != after.adc_rate_code) {
    block.adc_mode = after.adc_mode;
    block.adc_rate_code = after.adc_rate_code;
  }
  if (before.dac_rate_code != after.dac_rate_code) block.dac_rate_code = after.dac_rate_code;
}

}  // namespace qelora::devhub::converter
