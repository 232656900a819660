#include "server/acqserver/devices/module_channels.h"

#include <algorithm>
#include <cmath>
#include <tuple>

#include "formats/one_line.h"
#include "platform/text.h"
#include "qxadc/device_type.h"
#include "server/acqserver/journal.h"

namespace qelora::acqserver {
namespace {

using qxadc::DeviceInfoBlock;

constexpr double kFinestResolutionV = 3e-11;
constexpr double kCoarsestResolutionV = 0.003;
constexpr double kFallbackResolutionV = 1e-7;
constexpr double kMillivoltsPerVolt = 1000;
constexpr double kWholeRatioTolerance = 0.001;
constexpr qsizetype kLongestSensorUnit = 10;
/// What a sensor reports in place of a unit when it has none.
constexpr std::string_view kNoSensorUnit = "\x03";

double NonZero(double factor) {
  return factor != 0 ? factor : 1;
}

double FullScaleCounts(int bits) {
  return std::ldexp(1, bits - 1);
}

void TakeConfiguration(const formats::ChannelConfig& configured, ChanParamS& parameters) {
  parameters = DefaultParameters(configured.name, configured.units);
  parameters.Sense = configured.Sense;
  parameters.Shift = configured.Shift;
  parameters.Amplify = configured.Amplify;
  parameters.Preamplifier = configured.Preamplifier;
  parameters.Reference = configured.Reference;
  if (!platform::WritePathField(parameters.AFCH, configured.AFCH)) {
    JournalError("acqserver: слишком длинный путь AFCH, " + configured.AFCH);
    // The analysers' titles tell of a file that cannot be applied. No file has this name.
    constexpr qsizetype kEndThatFits = 32;
    std::ignore = platform::WritePathField(parameters.AFCH, "…" + configured.AFCH.right(kEndThatFits));
  }
}

void TakeSensor(const Module& module, int input, ChanParamS& parameters) {
  if (const auto& sensor = module.sensor; sensor && input == 0) {
    parameters = DefaultParameters(platform::FromAnsi(sensor->name), platform::FromAnsi(sensor->unit));
    parameters.Sense = sensor->sensitivity;
    parameters.Preamplifier = sensor->preamplifier;
    parameters.Reference = sensor->reference;
  }
  const qxadc::SensorSummary summary = qxadc::ReadSensorSummary(module.info);
  if (summary.state == 0 && !summary.unit.empty() && summary.unit != kNoSensorUnit) {
    platform::WriteField(parameters.Unit, formats::OneLine(platform::FromAnsi(summary.unit).left(kLongestSensorUnit)));
    parameters.Reference = summary.reference;
  }
}

void TakeSimulatedSensor(const qxadc::SensorChannel& sensor, ChanParamS& parameters) {
  const auto text = [](const std::string& ansi) { return formats::OneLine(platform::FromAnsi(ansi)); };
  if (!sensor.name.empty()) platform::WriteField(parameters.Commentary, text(sensor.name));
  platform::WriteField(parameters.Unit, text(sensor.unit));
  parameters.Sense = sensor.sensitivity;
}

void ComputeChannelScale(const DeviceInfoBlock& block, const ServerInfoS& info, int place, Channel& channel) {
  ChanEntryS& entry = channel.entry;
  const ChanParamS& parameters = channel.parameters;
  const AdcCorrection correction = info.adc_correction[place];

  const double first = block.adc_channel_resolution_v[0];
  const bool is_calibrated = first >= kFinestResolutionV && first <= kCoarsestResolutionV;
  double resolution_v = is_calibrated ? block.adc_channel_resolution_v[entry.SubChannel] : block.adc_resolution_v;
  if (!(resolution_v > kFinestResolutionV && resolution_v <= kCoarsestResolutionV)) resolution_v = kFallbackResolutionV;

  const double volts_per_unit =
      NonZero(block.gain[entry.SubChannel]) * NonZero(parameters.Sense) * NonZero(parameters.Amplify);
  double gain = resolution_v / volts_per_unit;
  if (!is_calibrated) gain /= NonZero(correction.factor);
  if (parameters.Preamplifier == 1) {
    gain /= NonZero(block.preamplifier_gain[entry.SubChannel]) * NonZero(info.preamplifier_factor[place]);
  }
  entry.Gain = static_cast<float>(gain);
  entry.Offset = static_cast<float>(correction.zero_offset / kMillivoltsPerVolt / volts_per_unit + parameters.Shift);
  entry.MaxLevel = FullScaleCounts(block.adc_bits);
}

void DescribeBit(Channel& channel) {
  channel.parameters = DefaultParameters(QString("бит %1").arg(channel.entry.SubChannel), kMillivolts);
  channel.entry.Kind = ChannelKind::kDigitalBit;
  channel.entry.Gain = 1;
  channel.entry.MaxLevel = 1;
}

void DescribeAnalogInput(const Module& module, const formats::DeviceConfig* device, Channel& channel) {
  const int input = channel.entry.SubChannel;
  channel.entry.Kind = HasBit(module.info.adc_channel_mask, input) ? ChannelKind::kAdc : ChannelKind::kSwitchedOff;
  channel.parameters = DefaultParameters(QString("Sig_%1_%2").arg(channel.entry.ModuleIndex + 1).arg(input + 1));
  if (module.type == qxadc::kTypeNerva) {
    TakeSensor(module, input, channel.parameters);
  } else if (const formats::ChannelConfig* configured = device ? device->FindChannel(input) : nullptr) {
    TakeConfiguration(*configured, channel.parameters);
    return;
  }
  if (input < std::ssize(module.simulated_sensors)) {
    TakeSimulatedSensor(module.simulated_sensors[input], channel.parameters);
  }
}

/// 0 when no ADC times the module's DAC.
double PacingRateHz(const Module& module) {
  if (module.info.adc_present != 0) return module.info.adc_rate_hz;
  DeviceInfoBlock neighbour;
  const bool found = module.dsp > 0 && qxadc::QxGetDataExt(module.type, module.dsp - 1, &neighbour) == qxadc::kOk;
  return found ? neighbour.adc_rate_hz : 0;
}

void RelateRates(double adc_rate_hz, double dac_rate_hz, ChanEntryS& entry) {
  entry.Freq = adc_rate_hz > 0 ? adc_rate_hz : dac_rate_hz;
  entry.RateFactor = 1;
  if (!(adc_rate_hz > 0 && dac_rate_hz > 0)) return;
  const bool thins = adc_rate_hz <= dac_rate_hz;
  const double quotient = thins ? dac_rate_hz / adc_rate_hz : adc_rate_hz / dac_rate_hz;
  const auto whole = static_cast<std::int32_t>(std::lround(quotient));
  entry.RateFactor = std::abs(quotient - whole) >= kWholeRatioTolerance ? 0 : thins ? whole : -whole;
  entry.RateRatio = dac_rate_hz / adc_rate_hz;
}

}  // namespace

std::vector<Channel> DescribeInputs(std::span<const Module> adc_modules, const DeviceSettings& settings,
                                    const ServerInfoS& info, CorrectionPlaces& places) {
  std::vector<Channel> channels;
  for (int index = 0; index < std::ssize(adc_modules); ++index) {
    const Module& module = adc_modules[index];
    const bool is_digital = module.info.digital_mode != 0;
    const int count =
        is_digital ? qxadc::kDigitalModeBits : std::min<int>(module.info.adc_channels, qxadc::kMaxAdcChannels);
    for (int input = 0; input < count && channels.size() < kMaxChannels; ++input) {
      Channel channel{Source::kInput};
      channel.entry.ParamIndex = static_cast<int>(channels.size());
      channel.entry.ModuleIndex = index;
      channel.entry.SubChannel = input;
      channel.entry.Freq = module.info.adc_rate_hz;
      channel.entry.ChanId = AdcChannelId(module.type, module.serial, input);
      const auto twins = std::ranges::count(channels, channel.Key(), &Channel::Key);
      const int next_place = std::min(static_cast<int>(places.size()), kMaxChannels - 1);
      const int place = places.try_emplace({channel.entry.ChanId, twins}, next_place).first->second;
      if (is_digital) {
        DescribeBit(channel);
      } else {
        DescribeAnalogInput(module, settings.Find(module), channel);
        ComputeChannelScale(module.info, info, place, channel);
      }
      channels.push_back(channel);
    }
  }
  return channels;
}

std::vector<Channel> MergeInputs(std::span<const Channel> listed, std::span<const Channel> present) {
  std::vector<Channel> newcomers(present.begin(), present.end());
  std::vector<Channel> merged;
  for (Channel channel : listed) {
    if (const auto same = std::ranges::find(newcomers, channel.Key(), &Channel::Key); same != newcomers.end()) {
      // The samples that a silent channel still holds were taken at its old rate.
      if (!IsStreaming(same->entry.Kind)) same->entry.Freq = channel.entry.Freq;
      channel = *same;
      newcomers.erase(same);
    } else {
      channel.entry.Kind = ChannelKind::kGone;
      channel.entry.ModuleIndex = -1;
      channel.entry.ParamIndex = kFirstSavedParam + static_cast<int>(merged.size());
    }
    merged.push_back(channel);
  }
  for (const Channel& channel : newcomers) {
    if (IsStreaming(channel.entry.Kind) && merged.size() < kMaxChannels) merged.push_back(channel);
  }
  return merged;
}

Channel DescribeOutput(const HeldOutput& held, std::span<const Module> dac_modules, int parameter_record) {
  Channel channel{Source::kOutput};
  channel.dac_request = held.request;
  channel.parameters = DefaultParameters(QString("Генератор %1").arg(held.request + 1), kMillivolts);
  ChanEntryS& entry = channel.entry;
  entry.ParamIndex = parameter_record;
  entry.ModuleIndex = held.module;
  entry.SubChannel = held.output;
  entry.ChanId = held.id;
  entry.Kind = held.module < 0 ? ChannelKind::kGone : ChannelKind::kDac;
  if (held.module < 0) return channel;

  const Module& module = dac_modules[held.module];
  const DeviceInfoBlock& block = module.info;
  RelateRates(PacingRateHz(module), block.dac_rate_hz, entry);
  const bool is_calibrated = block.dac_output_resolution_v[0] != 0;
  const double resolution_v = is_calibrated ? block.dac_output_resolution_v[held.output] : block.dac_resolution_v;
  entry.Gain = static_cast<float>(resolution_v / channel.parameters.Sense);
  entry.MaxLevel = FullScaleCounts(block.dac_bits);
  return channel;
}

}  // namespace qelora::acqserver
