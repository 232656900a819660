#include "drivers/usb/families/tika.h"

#include <cstring>
#include <string_view>

#include "drivers/common/calibration.h"
#include "qxadc/device_type.h"

namespace qelora::drivers::usb {
namespace {

constexpr Profile kTika{
    .type = qxadc::kTypeRinna,
    .layout = {.inputs = 32, .outputs = 1, .adc_mask_bits = 32},
    .adc = {0x100000, {1, 1, 64}, {160, 2, 252}},
    .dac = {0x100000, {2, 1, 2}, {250, 2, 256}},
    .dac_buffer_words = Size{20'000, 128, 0x40000},
    .operations = kRecord | kService | kRawExchange,
    .frames_streams = true,
    .begins_dac_silent = true,
    .cycles_port = true,
};

/// An Ulva has a wider digital port, and this model number from the fourth character of its name on.
constexpr std::string_view kUlvaNumber = "714";
constexpr std::size_t kModelNumberPlace = 3;
constexpr std::uint32_t kMostUserTableBytes = 1176;

std::span<const std::uint8_t> BytesOfWords(std::span<const std::uint16_t> words) {
  return {reinterpret_cast<const std::uint8_t*>(words.data()), words.size_bytes()};
}

}  // namespace

Tika::Tika(std::shared_ptr<Device> device, const platform::Clock& clock) : Driver(kTika, std::move(device), clock) {}

void Tika::SetStartValues(const ParameterBlock& reply, Info& block, Traits& traits) {
  const bool is_mossa = reply.kind == qxadc::kTypeMossa;
  if (is_mossa) traits.type = qxadc::kTypeMossa;
  traits.has_preamplifiers = false;
  ResetChannels(block);
  for (int input = 0; input < qxadc::kMaxAdcChannels; ++input) block.preamplifier_gain[input] = 0;
  block.differential_mask = reply.differential_mask;
  block.adc_bits = 32;
  block.adc_sample_words = 2;
  block.adc_mode = 1;
  block.adc_rate_code = 0;
  block.adc_rate_hz = block.adc_highest_rate_hz = 2'500;
  block.adc_clock_hz = block.adc_external_clock_hz = 14.88e6;
  block.dac_rate_code = 1;
  block.dac_rate_hz = block.dac_usual_rate_hz = block.dac_clock_hz = block.dac_external_clock_hz = 10'000;
  TakeResolutions(reply, is_mossa ? kMossaAdcResolutionV : kUsualAdcResolutionV, kUsualDacResolutionV, block);
  TakeName(reply, "Rinna", block);
  if (std::string_view(block.name + kModelNumberPlace, kUlvaNumber.size()) == kUlvaNumber) block.digital_lines = 14;
}

void Tika::AdjustSettings(const Info& before, Info&, Info& block) {
  KeepPreamplifiers(before, block);
}

void Tika::AfterRawCommand(const qxadc::CardCommand& frame) {
  if (CodeOf(frame) == Command::kWriteCalibration) CountChange();
}

StatusWord Tika::SetCalibration(std::span<const std::uint8_t, kCalibrationBytes> bytes) {
  std::uint32_t unused = 0;
  const StatusWord code = WritePayload(Command::kWriteCalibration, bytes, 1, unused);
  CountChange();
  return code;
}

StatusWord Tika::ReadCalibration(std::span<std::uint8_t, kCalibrationBytes> bytes) {
  qxadc::CardCommand command = MakeCommand(Command::kReadCalibration, bytes.size());
  const StatusWord code = channel_.Exchange(command);
  if (code == 0) std::copy_n(command.payload, bytes.size(), bytes.begin());
  return code;
}

StatusWord Tika::WriteWords(std::span<const std::uint16_t> words, std::uint32_t& count) {
  return WritePayload(Command::kWriteWords, BytesOfWords(words), sizeof(std::uint16_t), count);
}

StatusWord Tika::WriteOtherWords(std::span<const std::uint16_t> words, std::uint32_t& count) {
  return WritePayload(Command::kWriteOtherWords, BytesOfWords(words), sizeof(std::uint16_t), count);
}

StatusWord Tika::ReadPayload(std::span<std::uint8_t>& bytes) {
  return Driver::ReadPayload(Command::kReadPayload, bytes);
}

StatusWord Tika::SetAutologMode(std::uint32_t& count) {
  return ExchangeCount(Command::kSetAutologMode, count);
}

StatusWord Tika::ResetRecorder(std::uint32_t& count) {
  return ExchangeCount(Command::kResetRecorder, count);
}

StatusWord Tika::ReadUserTable(Info& caller) {
  qxadc::CardCommand command =
      MakeCommand(Command::kReadUserTable, std::min(caller.user_data_size, kMostUserTableBytes));
  const StatusWord code = channel_.Exchange(command);
  const std::uint32_t count = code == 0 ? std::min<std::uint32_t>(command.length, sizeof command.payload) : 0;
  std::memcpy(&caller, command.payload, count);
  caller.user_data_size = count;
  return code;
}

StatusWord Tika::ExchangeCount(Command code, std::uint32_t& count) {
  qxadc::CardCommand command = MakeCommand(code, count);
  const StatusWord outcome = channel_.Exchange(command);
  count = command.length;
  return outcome;
}

}  // namespace qelora::drivers::usb
