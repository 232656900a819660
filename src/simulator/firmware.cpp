#include "simulator/firmware.h"

#include <QDateTime>
#include <ctime>

#include "platform/folders.h"
#include "platform/text.h"
#include "qxadc/device_type.h"
#include "qxadc/rates.h"
#include "qxadc/settings.h"
#include "simulator/front_end.h"

namespace qelora::simulator {
namespace {

using qxadc::CardCommand;
using qxadc::CommandCode;
using qxadc::DeviceInfoBlock;

constexpr int kWordBits = 16;
constexpr std::uint16_t kCommandFailed = 1;
/// The one sensor channel of a simulated module of type 12.
constexpr qxadc::SensorSelection kSensor{.channel = 1, .selector = 2};

void DescribeAdc(const Hardware& hardware, DeviceInfoBlock& block) {
  const ConverterSpec& adc = hardware.adc;
  block.adc_present = adc.channels > 0;
  block.adc_channels = adc.channels;
  block.adc_channel_mask = qxadc::LowBits(adc.channels);
  block.adc_bits = adc.bits;
  block.adc_sample_words = adc.bits / kWordBits;
  block.adc_ring_words = qxadc::kRingWords;
  block.adc_resolution_v = ResolutionVolts(adc);
  std::fill_n(block.adc_channel_resolution_v, adc.channels, block.adc_resolution_v);
  block.adc_clock_hz = block.adc_external_clock_hz = qxadc::AdcClockHz(hardware.type);
  const qxadc::AdcRateCodes codes = qxadc::NearestAdcCodes(hardware.type, adc.rate_hz, adc.channels);
  block.adc_mode = codes.mode;
  block.adc_rate_code = codes.divider;
}

void DescribeDac(const ConverterSpec& dac, DeviceInfoBlock& block) {
  block.dac_present = dac.channels > 0;
  block.dac_outputs = dac.channels;
  block.dac_channel_mask = block.dac_present;
  block.dac_bits = dac.bits;
  block.dac_sample_words = dac.bits / kWordBits;
  block.dac_ring_words = qxadc::kRingWords;
  block.dac_resolution_v = ResolutionVolts(dac);
  std::fill_n(block.dac_output_resolution_v, dac.channels, block.dac_resolution_v);
  for (int output = 0; output < qxadc::kMaxDacOutputs; ++output) block.attenuation[output] = 1;
  block.dac_clock_hz = block.dac_external_clock_hz = qxadc::kDacClockHz;
  block.dac_rate_code = qxadc::NearestDacDivider(dac.rate_hz);
}

CardCommand ClockReply(std::time_t time_s) {
  std::tm calendar{};
  ::gmtime_r(&time_s, &calendar);
  return qxadc::MakeGetClockReply(calendar);
}

}  // namespace

DeviceInfoBlock InitialBlock(const Hardware& hardware) {
  DeviceInfoBlock block{};
  DescribeAdc(hardware, block);
  DescribeDac(hardware.dac, block);
  platform::WriteField(block.name, block.adc_present ? u"Simulated ADC" : u"Simulated DAC");
  platform::WriteField(block.driver_version, QString("Simulator " + platform::SuiteVersion()));
  block.connection_kind = hardware.network ? qxadc::ConnectionKind::kNetwork : qxadc::ConnectionKind::kUsb;
  block.digital_mode = hardware.digital_mode;
  const qxadc::TypeTraits traits = qxadc::TraitsOf(hardware.type);
  block.digital_lines = traits.digital_lines;
  block.abilities.has_attenuator = block.abilities.has_fine_attenuator = hardware.dac.channels > 0;
  block.abilities.has_pwm = traits.has_pwm;
  block.counter_frequency_hz = std::nano::den;
  if (hardware.type == qxadc::kTypeNerva) {
    qxadc::WriteSensorSummary({.unit = hardware.sensor.unit, .reference = hardware.sensor.reference}, block);
  }
  return qxadc::WithSettings(hardware.type, block, block);
}

Firmware::Firmware(const Hardware& hardware)
    : hardware_(hardware),
      // The others keep UTC.
      clock_offset_s_(hardware.type == qxadc::kTypeNerva ? QDateTime::currentDateTime().offsetFromUtc() : 0) {}

CardCommand Firmware::Answer(const CardCommand& command, std::int64_t computer_time_s) {
  const bool has_clock = hardware_.clock != ClockAccess::kNone;
  const bool has_sensor = hardware_.type == qxadc::kTypeNerva;
  if (has_clock && command.code == CommandCode::kGetClock) return ClockReply(ClockTime(computer_time_s));
  if (has_clock && command.code == CommandCode::kSetClock) {
    std::tm calendar = qxadc::ReadSetClockCommand(command);
    clock_offset_s_ = ::timegm(&calendar) - computer_time_s;
    CardCommand reply = ClockReply(ClockTime(computer_time_s));
    reply.code = command.code;
    return reply;
  }
  if (has_sensor && command.code == CommandCode::kDescribeDevice) return qxadc::MakeDescribeDeviceReply(kSensor);
  if (has_sensor && command.code == CommandCode::kDescribeChannel) {
    const qxadc::SensorSelection asked = qxadc::ReadDescribeChannelCommand(command);
    const bool known = asked.channel == kSensor.channel && asked.selector == kSensor.selector;
    return known ? qxadc::MakeDescribeChannelReply(hardware_.sensor) : CardCommand{command.code, kCommandFailed};
  }
  return {CommandCode::kRefused, kCommandFailed};
}

}  // namespace qelora::simulator
