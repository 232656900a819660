#include "devices/devhub/converter/unsaved_settings.h"

#include <algorithm>
#include <cstring>
#include <ranges>

#include "server/pathctl/suite_files.h"
#include "server/shared/stored_settings.h"

namespace qelora::devhub::converter {
namespace {

using Block = UnsavedSettings::Block;

/// What is stored while the server gives out settings, it gives out within that time.
constexpr std::chrono::seconds kLongestToNextLook{1};

std::array<qint64, 3> RatesOf(const formats::DeviceConfig& device) {
  return {device.settings.ModaADC, device.settings.Rate, device.settings.RateDAC};
}

/// Empty while it is damaged. The server then goes by what it held before.
std::optional<std::vector<formats::DeviceConfig>> LoadFile() {
  return formats::LoadDevicesConfig(pathctl::ConfigPath(formats::kDevicesConfigName));
}

const formats::ChannelConfig* FindChannel(std::span<const formats::DeviceConfig> file, const Input& input) {
  const formats::DeviceConfig* const device = formats::FindDevice(file, input.type, input.serial);
  return device ? device->FindChannel(input.physical) : nullptr;
}

void CopyGains(const Block& from, Block& to) {
  std::memcpy(to.gain_code, from.gain_code, sizeof to.gain_code);
  std::memcpy(to.preamplifier_code, from.preamplifier_code, sizeof to.preamplifier_code);
}

/// Repeats the changes between two descriptions in a third.
Description Repeated(const Description& from, const Description& to, Description description) {
  const auto repeat = [&](auto... fields) {
    ((from.*fields != to.*fields ? void(description.*fields = to.*fields) : void()), ...);
  };
  repeat(&Description::name, &Description::units, &Description::sense, &Description::reference, &Description::shift,
         &Description::amplify, &Description::afch);
  return description;
}

}  // namespace

void UnsavedSettings::Edit(const server::ServerInfoS& info, int type, int serial, Block state,
                           const std::function<void(Block&)>& change) {
  GiveBack(info);
  const std::optional<Identity> present = FindModule(info, type, serial);
  const auto make_change = [&](Block& block) {
    state = block;
    change(block);
  };
  if (present) OpenedModule(*present).Call(qxadc::AdcEditInfo, make_change);
  Module& module = modules_.try_emplace({type, serial}, Module{{state, state}, {state, state}}).first->second;
  module.confirmed.Repeat(state);
  Difference{module.open.to, module.open.from}.Repeat(state);
  module.open.Rebase(state);
  change(module.open.to);
}

void UnsavedSettings::Describe(const Input& input, const Description& shown,
                               const std::function<void(Description&)>& change) {
  const auto [text, is_new] = texts_.try_emplace(input);
  if (is_new) {
    const File file = LoadFile();
    const formats::ChannelConfig* const channel = file ? FindChannel(*file, input) : nullptr;
    const Description stored = channel ? DescriptionIn(*channel) : shown;
    text->second = {stored, stored, stored};
  }
  change(text->second.wanted);
}

void UnsavedSettings::Confirm() {
  Follow();
  for (auto& [_, module] : modules_) {
    module.open.Repeat(module.confirmed.to);
    module.open.from = module.open.to;
  }
  std::erase_if(modules_, [](const auto& module) { return module.second.confirmed.IsNone(); });
  for (auto& [_, text] : texts_) text.confirmed = text.wanted;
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
  for (auto& [_, text] : texts_) text.wanted = text.confirmed;
  Confirm();
}

void UnsavedSettings::Follow(const File& file) {
  if (!file) return;
  for (auto& [identity, module] : modules_) {
    const formats::DeviceConfig* const device = formats::FindDevice(*file, identity.first, identity.second);
    if (!device) continue;
    Block stored = module.confirmed.from;
    server::StoreSettings(*device, stored);
    module.confirmed.Rebase(stored);
    module.open.Rebase(module.confirmed.to);
  }
  for (auto& [input, text] : texts_) {
    if (const formats::ChannelConfig* const channel = FindChannel(*file, input)) text.Rebase(DescriptionIn(*channel));
  }
  std::erase_if(texts_, [&](const auto& entry) {
    const auto& [input, text] = entry;
    return text.stored == text.confirmed && text.stored == text.wanted && !FindChannel(*file, input);
  });
}

void UnsavedSettings::Follow() {
  if (!modules_.empty() || !texts_.empty()) Follow(LoadFile());
}

void UnsavedSettings::GiveBack(const server::ServerInfoS& info) {
  if (server::InFileMode(info)) return;  // It gives out the settings when it is back.
  std::vector<Identity> listed = ModulesInUse(info);
  if (listed == listed_ || std::ranges::any_of(listed, IsGettingSettings)) return;
  const std::vector<Identity> before = std::exchange(listed_, std::move(listed));
  const File file = LoadFile();
  if (file) NoteRates(*file);
  Follow(file);
  for (const auto& [identity, module] : modules_) {
    const auto [type, serial] = identity;
    const std::optional<Identity> present = FindModule(info, type, serial);
    if (!present) continue;
    const bool has_stayed = std::ranges::any_of(before, [&](const Identity& known) {
      return known.type == type && known.serial == serial && known.instance == present->instance;
    });
    if (has_stayed && file && !formats::FindDevice(*file, type, serial)) continue;
    OpenedModule(*present).Call(qxadc::AdcEditInfo, [&](Block& block) {
      module.confirmed.Repeat(block);
      module.open.Repeat(block);
    });
  }
}

PortEdits UnsavedSettings::port(int type, int serial) const {
  const auto port = ports_.find({type, serial});
  return port == ports_.end() ? PortEdits() : port->second;
}

Description UnsavedSettings::Over(const Input& input, const Description& found) {
  const auto text = texts_.find(input);
  if (text == texts_.end()) return found;
  const Description wanted = text->second.wanted;
  if (wanted == found && wanted == text->second.stored) texts_.erase(text);
  return wanted;
}

bool UnsavedSettings::HasUnsaved() const {
  const auto any = [](const auto& edits, const auto& is_unsaved) {
    return std::ranges::any_of(edits | std::views::values, is_unsaved);
  };
  return any(modules_, [](const Module& module) { return !module.confirmed.IsNone(); }) ||
         any(ports_, [](const PortEdits& port) { return !port.IsNone(); }) ||
         any(texts_, [](const Text& text) { return text.confirmed != text.stored; });
}

void UnsavedSettings::NoteRates(std::span<const formats::DeviceConfig> file) {
  const auto before = std::exchange(given_rates_, {});
  for (const formats::DeviceConfig& device : file) {
    const std::pair identity(device.type, device.serial);
    const auto known = before.find(identity);
    const bool is_known = known != before.end() && known->second.rates == RatesOf(device);
    given_rates_.emplace(identity,
                         is_known ? known->second : GivenRates{RatesOf(device), std::chrono::steady_clock::now()});
  }
}

bool UnsavedSettings::AreRatesGiven(const formats::DeviceConfig& stored) const {
  const auto given = given_rates_.find({stored.type, stored.serial});
  return given != given_rates_.end() && given->second.rates == RatesOf(stored) &&
         std::chrono::steady_clock::now() - given->second.since >= kLongestToNextLook;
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

std::optional<Description> UnsavedSettings::Wanted(const Input& input, const formats::ChannelConfig& stored) const {
  const auto text = texts_.find(input);
  if (text == texts_.end() || text->second.confirmed == text->second.stored) return std::nullopt;
  return Repeated(text->second.stored, text->second.confirmed, DescriptionIn(stored));
}

void UnsavedSettings::MarkSaved(const formats::DeviceConfig& saved, const formats::DeviceConfig* before) {
  // The module has them already.
  if (!before || RatesOf(saved) != RatesOf(*before)) given_rates_[{saved.type, saved.serial}] = {RatesOf(saved), {}};
  modules_.erase({saved.type, saved.serial});
  ports_.erase({saved.type, saved.serial});
  for (const formats::ChannelConfig& channel : saved.channels) {
    const auto text = texts_.find({saved.type, saved.serial, channel.id});
    if (text == texts_.end()) continue;
    const Description stored = DescriptionIn(channel);
    text->second = {stored, stored, stored};
  }
}

void UnsavedSettings::Text::Rebase(const Description& state) {
  confirmed = Repeated(stored, confirmed, state);
  wanted = Repeated(stored, wanted, state);
  stored = state;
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
  const auto repeat_bits = [&](std::uint32_t changed, std::uint32_t Block::*mask) {
    block.*mask = (block.*mask & ~changed) | (to.*mask & changed);
  };
  repeat_bits(from.adc_channel_mask ^ to.adc_channel_mask, &Block::adc_channel_mask);
  repeat_bits(from.differential_mask ^ to.differential_mask, &Block::differential_mask);
  // Another mode alone switches no supply on.
  const std::uint32_t supplies = from.icp_mask ^ to.icp_mask;
  repeat_bits(supplies, &Block::icp_mask);
  repeat_bits(supplies | (from.icp_second_mode_mask ^ to.icp_second_mode_mask), &Block::icp_second_mode_mask);
  block.icp_second_mode_mask &= block.icp_mask;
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
