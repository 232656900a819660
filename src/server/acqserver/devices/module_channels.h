#pragma once

// The list entries that stand for the modules' inputs and outputs, with their names and scales.

#include <map>
#include <span>
#include <vector>

#include "server/acqserver/devices/dac_requests.h"
#include "server/acqserver/devices/device_settings.h"
#include "server/acqserver/rings/channel_table.h"

namespace qelora::acqserver {

/// Whether the module delivers samples for the entry.
constexpr bool IsStreaming(ChannelKind kind) {
  return kind == ChannelKind::kAdc || kind == ChannelKind::kDac || kind == ChannelKind::kDigitalBit;
}

/// The place of each input in ADC.dat and prus.dat, by its identity and how many before it share that. It has the place
/// for as long as the server runs, so whatever is plugged in later comes behind all that were there.
using CorrectionPlaces = std::map<std::pair<std::int32_t, std::ptrdiff_t>, int>;

/// Every input of the modules, switched on or not, or their bits in digital mode. Each takes the next parameter
/// record, and its corrections in `info` by `places`, to which new ones are added.
std::vector<Channel> DescribeInputs(std::span<const Module> adc_modules, const DeviceSettings& settings,
                                    const ServerInfoS& info, CorrectionPlaces& places);

/// The input part of the list. So that indexes do not shift, whatever was `listed` stays in its place, as switched off
/// or gone if need be; inputs that are new and switched on follow.
std::vector<Channel> MergeInputs(std::span<const Channel> listed, std::span<const Channel> present);

/// The echo of a DAC channel, at the rate of the ADC that it runs beside.
Channel DescribeOutput(const HeldOutput& held, std::span<const Module> dac_modules, int parameter_record);

}  // namespace qelora::acqserver
