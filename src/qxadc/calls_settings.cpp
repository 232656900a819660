// The calls that read and change the settings of the converters.

#include <algorithm>
#include <cmath>

#include "qxadc/client.h"
#include "qxadc/qxadc.h"
#include "qxadc/rates.h"

namespace qelora::qxadc {
namespace {

using Block = DeviceInfoBlock;

constexpr int kSecondIcpMode = 2;

template <typename Field, typename Value>
Status SetField(Address address, Field Block::*field, Value value) {
  return client::Edit(address, Operation::kPutInfo, [=](Block& block) {
    block.*field = value;
    return kOk;
  });
}

/// A mask with one bit for each input or output.
struct Mask {
  std::uint32_t Block::*bits;
  std::uint16_t Block::*count;
};
constexpr Mask kEnabledInputs{&Block::adc_channel_mask, &Block::adc_channels};
constexpr Mask kDifferentialInputs{&Block::differential_mask, &Block::adc_channels};
constexpr Mask kEnabledOutputs{&Block::dac_channel_mask, &Block::dac_outputs};

bool IsIndex(int index, int count) {
  return index >= 0 && index < count;
}

std::uint32_t WithBit(std::uint32_t bits, int index, bool on) {
  return on ? bits | 1u << index : bits & ~(1u << index);
}

Status SetBit(Address address, Mask mask, int index, bool on) {
  return client::Edit(address, Operation::kPutInfo, [=](Block& block) {
    if (!IsIndex(index, block.*mask.count)) return kBadArgument;
    block.*mask.bits = WithBit(block.*mask.bits, index, on);
    return kOk;
  });
}

/// `client::Get` of something that only an input or output below the block's `count` has.
template <typename Value, typename Read>
Status GetIndexed(Address address, std::uint16_t Block::*count, int index, Value* value, Read read) {
  return client::Get(address, value, [=](const Block& block) {
    return IsIndex(index, block.*count) ? std::optional<Value>(read(block)) : std::nullopt;
  });
}

Status GetBit(Address address, Mask mask, int index, int* on) {
  return GetIndexed(address, mask.count, index, on, [=](const Block& block) { return block.*mask.bits >> index & 1; });
}

Status StepCode(Address address, std::uint16_t (Block::*codes)[kMaxAdcChannels], std::size_t code_count, int input,
                int steps) {
  return client::Edit(address, Operation::kPutInfo, [=](Block& block) {
    if (!IsIndex(input, block.adc_channels)) return kBadArgument;
    std::uint16_t& code = (block.*codes)[input];
    code = std::clamp<std::int64_t>(std::int64_t{code} + steps, 0, code_count - 1);
    return kOk;
  });
}

double EntryOrZero(const std::vector<double>& list, int index) {
  return IsIndex(index, static_cast<int>(list.size())) ? list[index] : 0;
}

}  // namespace

int QxGetFreqADC(int type, int dsp, double* rate_hz) {
  return client::GetField({type, dsp}, rate_hz, &Block::adc_rate_hz);
}

int QxGetFreqDAC(int type, int dsp, double* rate_hz) {
  return client::GetField({type, dsp}, rate_hz, &Block::dac_rate_hz);
}

int QxSetFreqADC(int type, int dsp, double wanted_hz, double* rate_hz) {
  const Status status = client::Edit({type, dsp}, Operation::kPutInfo, [=](Block& block) {
    if (!(wanted_hz > 0)) return kBadArgument;
    SetNearestAdcCodes(type, wanted_hz, block);
    return kOk;
  });
  return status == kOk ? QxGetFreqADC(type, dsp, rate_hz) : status;
}

int QxSetFreqDAC(int type, int dsp, double wanted_hz, double* rate_hz) {
  if (!(wanted_hz > 0)) return kBadArgument;
  const Status status = client::Edit({type, dsp}, Operation::kPutInfo, [=](Block& block) {
    block.dac_rate_code = NearestDacDivider(wanted_hz, block.dac_clock_hz);
    return kOk;
  });
  return status == kOk ? QxGetFreqDAC(type, dsp, rate_hz) : status;
}

int QxGetListFreqADC(int type, int dsp, int index, double* rate_hz) {
  return client::Get({type, dsp}, rate_hz, [=](const Block& block) {
    return EntryOrZero(AdcRateList({type, block}, block.adc_channel_count), index);
  });
}

int QxGetListFreqDAC(int type, int dsp, int index, double* rate_hz) {
  return client::Get({type, dsp}, rate_hz, [=](const Block& block) { return EntryOrZero(DacRateList(block), index); });
}

int QxSetEnableExtStartADC(int type, int dsp, int on) {
  return SetField({type, dsp}, &Block::adc_external_start, on != 0);
}

int QxGetEnableExtStartADC(int type, int dsp, int* on) {
  return client::GetField({type, dsp}, on, &Block::adc_external_start);
}

int QxSetEnableExtFreqADC(int type, int dsp, int on) {
  return SetField({type, dsp}, &Block::adc_external_clock, on != 0);
}

int QxGetEnableExtFreqADC(int type, int dsp, int* on) {
  return client::GetField({type, dsp}, on, &Block::adc_external_clock);
}

int QxSetExtFreqADC(int type, int dsp, double clock_hz) {
  return SetField({type, dsp}, &Block::adc_external_clock_hz, clock_hz);
}

int QxGetExtFreqADC(int type, int dsp, double* clock_hz) {
  return client::GetField({type, dsp}, clock_hz, &Block::adc_external_clock_hz);
}

int QxSetEnableExtStartDAC(int type, int dsp, int on) {
  return SetField({type, dsp}, &Block::dac_external_start, on != 0);
}

int QxGetEnableExtStartDAC(int type, int dsp, int* on) {
  return client::GetField({type, dsp}, on, &Block::dac_external_start);
}

int QxSetEnableExtFreqDAC(int type, int dsp, int on) {
  return SetField({type, dsp}, &Block::dac_external_clock, on != 0);
}

int QxGetEnableExtFreqDAC(int type, int dsp, int* on) {
  return client::GetField({type, dsp}, on, &Block::dac_external_clock);
}

int QxSetExtFreqDAC(int type, int dsp, double clock_hz) {
  return SetField({type, dsp}, &Block::dac_external_clock_hz, clock_hz);
}

int QxGetExtFreqDAC(int type, int dsp, double* clock_hz) {
  return client::GetField({type, dsp}, clock_hz, &Block::dac_external_clock_hz);
}

int QxSetMasterSynchr(int type, int dsp, int mode) {
  return SetField({type, dsp}, &Block::master_sync, mode);
}

int QxGetMasterSynchr(int type, int dsp, int* mode) {
  return client::GetField({type, dsp}, mode, &Block::master_sync);
}

int QxGetQuantityChannelADC(int type, int dsp, int* count) {
  return client::GetField({type, dsp}, count, &Block::adc_channels);
}

int QxGetNumberInputADC(int type, int dsp, int* count) {
  return client::GetField({type, dsp}, count, &Block::adc_channel_count);
}

int QxGetDigitalResolutionADC(int type, int dsp, double* volts) {
  return client::GetField({type, dsp}, volts, &Block::adc_resolution_v);
}

int QxSetChannelADC(int type, int dsp, std::uint32_t mask) {
  return SetField({type, dsp}, &Block::adc_channel_mask, mask);
}

int QxSetInputADC(int type, int dsp, int channel, int on) {
  return SetBit({type, dsp}, kEnabledInputs, channel, on != 0);
}

int QxGetInputADC(int type, int dsp, int channel, int* on) {
  return GetBit({type, dsp}, kEnabledInputs, channel, on);
}

int QxSetInputDiffADC(int type, int dsp, int channel, int differential) {
  return SetBit({type, dsp}, kDifferentialInputs, channel, differential != 0);
}

int QxGetInputDiffADC(int type, int dsp, int channel, int* differential) {
  return GetBit({type, dsp}, kDifferentialInputs, channel, differential);
}

int QxGetNumberOutputDAC(int type, int dsp, int* count) {
  return client::GetField({type, dsp}, count, &Block::dac_outputs);
}

int QxGetBitsDAC(int type, int dsp, int* bits) {
  return client::GetField({type, dsp}, bits, &Block::dac_bits);
}

int QxGetDigitalResolutionDAC(int type, int dsp, double* volts) {
  return client::GetField({type, dsp}, volts, &Block::dac_resolution_v);
}

int QxGetDigitalResolChanDAC(int type, int dsp, int output, double* volts) {
  return GetIndexed({type, dsp}, &Block::dac_outputs, output, volts,
                    [=](const Block& block) { return block.dac_output_resolution_v[output]; });
}

int QxSetOutputDAC(int type, int dsp, int output, int on) {
  return SetBit({type, dsp}, kEnabledOutputs, output, on != 0);
}

int QxGetOutputDAC(int type, int dsp, int output, int* on) {
  return GetBit({type, dsp}, kEnabledOutputs, output, on);
}

int QxFindHCPADC(int type, int dsp, int* present) {
  return client::GetConstant<int>({type, dsp}, present, TraitsOf(type).has_icp);
}

int QxSetHCPADC(int type, int dsp, int channel, int mode) {
  return client::Edit({type, dsp}, Operation::kPutInfo, [=](Block& block) {
    if (!TraitsOf(type).has_icp) return kNotSupported;
    if (!IsIndex(channel, block.adc_channels) || mode < 0 || mode > kSecondIcpMode) return kBadArgument;
    block.icp_mask = WithBit(block.icp_mask, channel, mode != 0);
    block.icp_second_mode_mask = WithBit(block.icp_second_mode_mask, channel, mode == kSecondIcpMode);
    return kOk;
  });
}

int QxGetHCPADC(int type, int dsp, int channel, int* mode) {
  return GetIndexed({type, dsp}, &Block::adc_channels, channel, mode, [=](const Block& block) {
    return (block.icp_mask >> channel & 1) + (block.icp_second_mode_mask >> channel & 1);
  });
}

int QxGetAmplifyADC(int type, int dsp, int channel, double* gain) {
  return GetIndexed({type, dsp}, &Block::adc_channels, channel, gain,
                    [=](const Block& block) { return block.gain[channel]; });
}

int QxSetNextAmplifyADC(int type, int dsp, int channel, int steps) {
  return StepCode({type, dsp}, &Block::gain_code, TraitsOf(type).gains.size(), channel, steps);
}

int QxGetPreAmplifyADC(int type, int dsp, int channel, double* gain) {
  return GetIndexed({type, dsp}, &Block::adc_channels, channel, gain,
                    [=](const Block& block) { return block.preamplifier_gain[channel]; });
}

int QxSetNextPreAmplifyADC(int type, int dsp, int channel, int steps) {
  return StepCode({type, dsp}, &Block::preamplifier_code, std::size(kPreamplifierGains), channel, steps);
}

int QxFindSoftAtten(int type, int dsp, int* present) {
  return client::Get({type, dsp}, present, [](const Block& block) { return block.abilities.has_fine_attenuator; });
}

int QxSetAttenDAC(int type, int dsp, int output, double wanted, double* factor) {
  const Status status = client::Edit({type, dsp}, Operation::kPutData, [=](Block& block) {
    if (!IsIndex(output, block.dac_outputs) || std::isnan(wanted)) return kBadArgument;
    block.attenuation[output] = std::clamp(wanted, 0.0, 1.0);
    return block.abilities.has_attenuator ? kOk : kNotSupported;
  });
  return status == kOk ? QxGetAttenDAC(type, dsp, output, factor) : status;
}

int QxGetAttenDAC(int type, int dsp, int output, double* factor) {
  return GetIndexed({type, dsp}, &Block::dac_outputs, output, factor,
                    [=](const Block& block) { return block.attenuation[output]; });
}

}  // namespace qelora::qxadc
