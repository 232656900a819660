#include "devices/devhub/converter/unsaved_settings.h"

#include <algorithm>
#include <cstring>

#include "formats/devices_config.h"
#include "server/pathctl/suite_files.h"

namespace qelora::devhub::converter {
namespace {

/// The edit's value where it has changed the field.
template <typename Field>
void RepeatField(Field UnsavedSettings::Block::*field, const UnsavedSettings::Block& before,
                 const UnsavedSettings::Block& after, UnsavedSettings::Block& block) {
  if (before.*field != after.*field) block.*field = after.*field;
}

}  // namespace

void UnsavedSettings::Add(int type, int serial, const Block& before, const Block& after) {
  Edit whole{before, before};
  const auto known = edits_.find({type, serial});
  if (known != edits_.end()) {
    Repeat({known->second.after, known->second.before}, whole.before);
    Repeat(known->second, whole.after);
  }
  Repeat({before, after}, whole.after);
  // What is back as it was, as after a page that was cancelled, is no edit.
  if (std::memcmp(&whole.before, &whole.after, qxadc::kSettingsBytes) != 0) {
    edits_.insert_or_assign({type, serial}, whole);
  } else if (known != edits_.end()) {
    edits_.erase(known);
  }
}

bool UnsavedSettings::GiveBack(const server::ServerInfoS& info) {
  const std::vector<Identity> before = std::exchange(modules_, ModulesInUse(info));
  if (edits_.empty() || modules_ == before) return false;
  bool has_given = false;
  const auto file = formats::ReadDevicesConfig(pathctl::ConfigPath(formats::kDevicesConfigName));
  for (const auto& [identity, edit] : edits_) {
    const auto [type, serial] = identity;
    const std::optional<Identity> present = FindModule(info, type, serial);
    if (!present) continue;
    const bool has_stayed = std::ranges::any_of(before, [&](const Identity& module) {
      return module.type == type && module.serial == serial && module.instance == present->instance;
    });
    if (has_stayed && !formats::FindDevice(file, type, serial)) continue;
    OpenedModule(*present).Call(qxadc::AdcEditInfo, [&edit](Block& block) { Repeat(edit, block); });
    has_given = true;
  }
  return has_given;
}

void UnsavedSettings::ForgetPresent(const server::ServerInfoS& info) {
  std::erase_if(edits_, [&](const auto& module) {
    const auto [type, serial] = module.first;
    return FindModule(info, type, serial).has_value();
  });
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
  RepeatField(&Block::dac_rate_code, before, after, block);
  for (const auto word : {&Block::adc_external_start, &Block::adc_external_clock, &Block::dac_external_start,
                          &Block::dac_external_clock}) {
    RepeatField(word, before, after, block);
  }
  for (const auto clock : {&Block::adc_external_clock_hz, &Block::dac_external_clock_hz}) {
    RepeatField(clock, before, after, block);
  }
  RepeatField(&Block::master_sync, before, after, block);
}

}  // namespace qelora::devhub::converter
