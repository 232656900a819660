#pragma once

#include <cstdint>

namespace qelora::server {

/// What a channel of the list is. A publisher may also give its channel any value from kFirstCustom up.
enum class ChannelKind : std::int32_t {
  kAdc = 0,  ///< A module's input, or a channel of the record being played.
  kDac = 1,  ///< The echo of a module's output.
  kVirtual = 2,
  kDigitalBit = 3,
  kSwitchedOff = 4,
  kGone = 5,  ///< Its module was unplugged; the entry stays so that indexes do not shift.
  kModbus = 6,
  kOtherPublished = 7,
  kPulse = 8,
  kFirstCustom = 100,
  kCutOff = 205,  ///< Another computer's, while the line to that is broken. Clients see kGone.
};

/// True for the kinds whose samples a client writes.
constexpr bool IsPublished(ChannelKind kind) {
  using enum ChannelKind;
  return kind == kVirtual || kind == kModbus || kind == kOtherPublished || kind == kPulse || kind >= kFirstCustom;
}

/// How netfetch publishes another computer's channel, by its kind there.
constexpr ChannelKind FetchedKind(int kind_there) {
  return static_cast<ChannelKind>(static_cast<int>(ChannelKind::kFirstCustom) + kind_there);
}

/// True for another computer's input, which runs by a clock of its own, and for what may be one.
constexpr bool IsFetchedInput(ChannelKind kind) {
  return kind == FetchedKind(static_cast<int>(ChannelKind::kAdc)) ||
         kind == FetchedKind(static_cast<int>(ChannelKind::kDigitalBit)) || kind == ChannelKind::kCutOff;
}

/// True for an input that gives no signal, though it is listed.
constexpr bool IsAway(ChannelKind kind) {
  return kind == ChannelKind::kSwitchedOff || kind == ChannelKind::kGone;
}

/// Identity of channel `channel` of a module. It wraps negative for serial numbers from 32768 up.
constexpr std::int32_t AdcChannelId(std::int32_t type, std::int32_t serial, std::int32_t channel) {
  return static_cast<std::int32_t>(static_cast<std::uint32_t>(channel) + (static_cast<std::uint32_t>(serial) << 16) +
                                   (static_cast<std::uint32_t>(type) << 8));
}

/// Identity of output `output` of a module.
constexpr std::int32_t DacChannelId(std::int32_t type, std::int32_t serial, std::int32_t output) {
  constexpr std::int32_t kFirstOutput = 100;
  return AdcChannelId(type, serial, kFirstOutput + output);
}

}  // namespace qelora::server
