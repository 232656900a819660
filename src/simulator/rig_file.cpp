#include "simulator/rig_file.h"

#include <algorithm>
#include <cmath>

#include "platform/text.h"
#include "qxadc/module_table.h"
#include "qxadc/rates.h"
#include "simulator/term_reader.h"

namespace qelora::simulator {
namespace {

constexpr int kSensorInputs = 4;

std::vector<Input> ReadInputs(const JsonNode& node, const Hardware& hardware, RigFolder& folder) {
  const int most = hardware.digital_mode                ? qxadc::kDigitalModeBits
                   : hardware.type == qxadc::kTypeNerva ? kSensorInputs
                                                        : qxadc::kMaxAdcChannels;
  const qxadc::TypeTraits traits = qxadc::TraitsOf(hardware.type);
  const TermScope scope{.folder = folder,
                        .outputs = hardware.dac.channels,
                        .lines = traits.digital_lines,
                        .pwm_channels = traits.has_pwm ? qxadc::kPwmChannels : 0};
  const std::uint64_t module_index = hardware.type * qxadc::kDspCount + hardware.number;
  std::vector<Input> inputs;
  for (const JsonNode& terms : node.Items(most)) {
    inputs.push_back(ReadInput(terms, scope, (module_index + 1) << 32 | (inputs.size() + 1) << 16));
  }
  if (hardware.digital_mode) inputs.resize(qxadc::kDigitalModeBits);
  return inputs;
}

/// All but the number of channels.
ConverterSpec ReadConverter(const JsonNode& node, std::optional<double> usual_rate_hz) {
  ConverterSpec converter;
  converter.rate_hz = node["rate"].Number(1, kLargestValue, usual_rate_hz);
  converter.bits = node["bits"].Integer(16, 32, converter.bits);
  if (converter.bits != 16 && converter.bits != 32) node["bits"].Refuse("ожидается 16 или 32");
  converter.range_v = node["range"].Number(0.1, 50, converter.range_v);
  return converter;
}

void CheckRate(const JsonNode& node, double wanted_hz, double nearest_hz) {
  constexpr double kToleranceHz = 0.01;
  if (std::abs(nearest_hz - wanted_hz) <= kToleranceHz) return;
  node["rate"].Refuse(QString("у модуля этого типа нет такой частоты, ближайшая %1").arg(nearest_hz, 0, 'g', 9));
}

ConverterSpec ReadDac(const JsonNode& node) {
  if (!node.Exists()) return {};
  node.CheckKeys({"outputs", "rate", "bits", "range"});
  ConverterSpec dac = ReadConverter(node, ConverterSpec().rate_hz);
  dac.channels = node["outputs"].Integer(1, qxadc::kMaxDacOutputs, 1);
  CheckRate(node, dac.rate_hz, *qxadc::DacRateHz(qxadc::NearestDacDivider(dac.rate_hz)));
  return dac;
}

qxadc::SensorChannel ReadSensor(const JsonNode& node, int type) {
  if (node.Exists()) {
    if (type != qxadc::kTypeNerva) node.Refuse("датчик бывает только у типа 12");
    node.CheckKeys({"name", "unit", "sensitivity", "reference", "preamplifier"});
  }
  return {.preamplifier = static_cast<std::int16_t>(node["preamplifier"].Integer(0, 1, 0)),
          .name = platform::ToAnsi(node["name"].Text("Sensor")).toStdString(),
          .unit = platform::ToAnsi(node["unit"].Text("mV")).toStdString(),
          .sensitivity = static_cast<float>(ReadValue(node["sensitivity"], 0.001)),
          .reference = static_cast<float>(ReadValue(node["reference"], 0.001))};
}

/// A text that the module hands out in windows-1251.
std::string ReadLabel(const JsonNode& node, const QString& fallback, int most_letters) {
  const QString text = node.Text(fallback);
  if (text.size() > most_letters) node.Refuse(QString("ожидается строка не длиннее %1").arg(most_letters));
  return platform::ToAnsi(text).toStdString();
}

std::vector<qxadc::SensorChannel> ReadChannels(const JsonNode& node, int inputs) {
  constexpr int kLongestName = 127;
  constexpr int kLongestUnit = 15;
  constexpr double kLeastSensitivity = 1e-12;
  std::vector<qxadc::SensorChannel> channels;
  if (!node.Exists()) return channels;
  for (const JsonNode& channel : node.Items(inputs)) {
    channel.CheckKeys({"name", "unit", "sensitivity"});
    const double sensitivity = channel["sensitivity"].Number(kLeastSensitivity, kLargestValue, 0.001);
    channels.push_back({.name = ReadLabel(channel["name"], "", kLongestName),
                        .unit = ReadLabel(channel["unit"], "mV", kLongestUnit),
                        .sensitivity = static_cast<float>(sensitivity)});
  }
  return channels;
}

QString ReadTracePath(const JsonNode& node, const RigFolder& folder, const Rig& earlier) {
  if (!node.Exists()) return {};
  const QString path = folder.ReadPath(node);
  const auto has_it = [&](const ModuleSpec& module) { return module.hardware.trace_path == path; };
  if (std::ranges::any_of(earlier, has_it)) node.Refuse("в этот файл уже пишет другой модуль");
  return path;
}

std::optional<double> ReadTimeCodeOffset(const JsonNode& node, int bits) {
  if (!node.Exists()) return std::nullopt;
  node.CheckKeys({"offset"});
  if (bits != 32) node.Refuse("коды времени бывают только при bits 32");
  return ReadValue(node["offset"], 0);
}

int ReadNumber(const JsonNode& node, int type, const Rig& earlier) {
  std::vector<int> taken;
  for (const ModuleSpec& module : earlier) {
    if (module.hardware.type == type) taken.push_back(module.hardware.number);
  }
  const int number = node.Integer(0, qxadc::kDspCount - 1, taken.empty() ? 0 : taken.back() + 1);
  if (number >= qxadc::kDspCount || std::ranges::count(taken, number) > 0) node.Refuse("этот номер недоступен");
  return number;
}

ModuleSpec ReadModule(const JsonNode& node, RigFolder& folder, const Rig& earlier) {
  node.CheckKeys({"type", "serial", "number", "rate", "bits", "range", "dac", "inputs", "digital_mode", "digital_input",
                  "clock", "time_codes", "sensor", "network", "channels", "trace", "gps", "ptp"});
  ModuleSpec module;
  auto& [hardware, surroundings] = module;
  hardware.type = node["type"].Integer(0, qxadc::kTypeCount - 1);
  hardware.serial = node["serial"].Integer(0, kLargestInteger);
  hardware.number = ReadNumber(node["number"], hardware.type, earlier);
  hardware.adc = ReadConverter(node, std::nullopt);
  hardware.dac = ReadDac(node["dac"]);
  hardware.digital_mode = node["digital_mode"].Flag();
  hardware.clock = static_cast<ClockAccess>(node["clock"].Choice({"command", "block", "none"}));
  hardware.time_code_offset_s = ReadTimeCodeOffset(node["time_codes"], hardware.adc.bits);
  hardware.sensor = ReadSensor(node["sensor"], hardware.type);
  hardware.trace_path = ReadTracePath(node["trace"], folder, earlier);
  hardware.network = node["network"].Exists();
  if (hardware.network && !qxadc::IsNetworkType(hardware.type)) node["network"].Refuse("у этого типа нет сети");

  surroundings.inputs = ReadInputs(node["inputs"], hardware, folder);
  surroundings.digital_input = node["digital_input"].Integer(0, kLargestInteger, 0);
  surroundings.link_lost = node["network"].Choice({"ready", "lost"}) != 0;
  surroundings.gps = ReadGps(node["gps"], folder);
  surroundings.ptp = ReadPtp(node["ptp"]);
  hardware.has_gps = surroundings.gps.has_value();
  hardware.has_ptp = surroundings.ptp.has_value();

  const int channels = hardware.adc.channels = static_cast<int>(surroundings.inputs.size());
  hardware.channels = ReadChannels(node["channels"], channels);
  const auto codes = qxadc::NearestAdcCodes(hardware.type, hardware.adc.rate_hz, channels);
  CheckRate(node, hardware.adc.rate_hz, *qxadc::AdcRateHz(hardware.type, codes, channels));
  return module;
}

}  // namespace

Rig ParseRig(const QByteArray& json, const QString& folder) {
  const JsonNode root = JsonNode::Parse(json);
  root.CheckKeys({"modules"});
  RigFolder files(folder);
  Rig rig;
  for (const JsonNode& module : root["modules"].Items(qxadc::ModuleTable::kPlaces)) {
    rig.push_back(ReadModule(module, files, rig));
  }
  return rig;
}

}  // namespace qelora::simulator
