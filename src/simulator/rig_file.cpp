#include "simulator/rig_file.h"

#include <algorithm>
#include <cmath>

#include "platform/text.h"
#include "qxadc/module_table.h"
#include "qxadc/rates.h"
#include "simulator/term_reader.h"
#include "simulator/wire/wire_keys.h"

namespace qelora::simulator {
namespace {

constexpr int kSensorInputs = 4;

std::vector<Input> ReadInputs(const JsonNode& node, const Hardware& hardware, const std::optional<Model>& model,
                              RigFolder& folder) {
  const int most = hardware.digital_mode                ? qxadc::kDigitalModeBits
                   : hardware.type == qxadc::kTypeNerva ? kSensorInputs
                                                        : qxadc::kMaxAdcChannels;
  const qxadc::TypeTraits traits = qxadc::TraitsOf(hardware.type);
  const TermScope scope{.folder = folder,
                        .outputs = hardware.dac.channels,
                        .lines = model ? model->digital_lines : traits.digital_lines,
                        .pwm_channels = traits.has_pwm && !model ? qxadc::kPwmChannels : 0};
  const std::uint64_t module_index = hardware.number == kAnyNumber
                                         ? std::uint64_t{qxadc::kTypeCount * qxadc::kDspCount} + hardware.serial
                                         : hardware.type * qxadc::kDspCount + hardware.number;
  std::vector<Input> inputs;
  for (const JsonNode& terms : node.Items(most)) {
    inputs.push_back(ReadInput(terms, scope, (module_index + 1) << 32 | (inputs.size() + 1) << 16));
  }
  if (hardware.digital_mode) inputs.resize(qxadc::kDigitalModeBits);
  return inputs;
}

/// All but the number of channels. A family fixes the bits, and may fix the range.
ConverterSpec ReadConverter(const JsonNode& node, std::optional<double> usual_rate_hz, std::optional<int> bits = {},
                            std::optional<double> range_v = {}) {
  ConverterSpec converter;
  converter.rate_hz = node["rate"].Number(1, kLargestValue, usual_rate_hz);
  converter.bits = node["bits"].Integer(16, 32, bits.value_or(converter.bits));
  if (bits && converter.bits != *bits) node["bits"].Refuse(QString("у модуля этого семейства их %1").arg(*bits));
  if (!bits && converter.bits != 16 && converter.bits != 32) node["bits"].Refuse("ожидается 16 или 32");
  converter.range_v = range_v.value_or(node["range"].Number(0.1, 50, converter.range_v));
  return converter;
}

void CheckRate(const JsonNode& node, double wanted_hz, double nearest_hz) {
  constexpr double kToleranceHz = 0.01;
  if (std::abs(nearest_hz - wanted_hz) <= kToleranceHz) return;
  node["rate"].Refuse(QString("у модуля этого типа нет такой частоты, ближайшая %1").arg(nearest_hz, 0, 'g', 9));
}

ConverterSpec ReadDac(const JsonNode& node, const std::optional<Model>& model) {
  if (!node.Exists()) return {};
  node.CheckKeys({"outputs", "rate", "bits", "range"});
  if (model && model->most_outputs == 0) node.Refuse("у модуля этого семейства нет ЦАП");
  ConverterSpec dac = model ? ReadConverter(node, model->usual_dac_rate_hz, model->dac_bits, model->dac_range_v)
                            : ReadConverter(node, ConverterSpec().rate_hz);
  dac.channels = node["outputs"].Integer(1, model ? model->most_outputs : qxadc::kMaxDacOutputs, 1);
  const double clock_hz = model ? model->dac_clock_hz : qxadc::kDacClockHz;
  CheckRate(node, dac.rate_hz, *qxadc::DacRateHz(qxadc::NearestDacDivider(dac.rate_hz, clock_hz), clock_hz));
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

double ReadSpeed(const JsonNode& drift) {
  constexpr double kLargestDriftPpm = 100'000;  // Far more than a real module's, so that a day passes in a minute.
  return 1 + drift.Number(-kLargestDriftPpm, kLargestDriftPpm, 0) / 1e6;
}

std::optional<TimeCodeClock> ReadTimeCodes(const JsonNode& node, int bits) {
  constexpr double kWorstClockPpm = 1000;
  if (!node.Exists()) return std::nullopt;
  node.CheckKeys({"offset", "drift"});
  if (bits != 32) node.Refuse("коды времени бывают только при bits 32");
  return TimeCodeClock{ReadValue(node["offset"], 0), node["drift"].Number(-kWorstClockPpm, kWorstClockPpm, 0)};
}

int ReadNumber(const JsonNode& node, int type, const Rig& earlier) {
  std::vector<int> taken;
  for (const ModuleSpec& module : earlier) {
    if (module.hardware.type == type && module.hardware.number != kAnyNumber) taken.push_back(module.hardware.number);
  }
  const int number = node.Integer(0, qxadc::kDspCount - 1, taken.empty() ? 0 : taken.back() + 1);
  if (number >= qxadc::kDspCount || std::ranges::count(taken, number) > 0) node.Refuse("этот номер недоступен");
  return number;
}

ModuleSpec ReadModule(const JsonNode& node, RigFolder& folder, const Rig& earlier) {
  node.CheckKeys({"type",     "serial",       "number",        "rate",  "bits",       "range",  "dac",
                  "inputs",   "digital_mode", "digital_input", "clock", "time_codes", "sensor", "network",
                  "channels", "trace",        "gps",           "ptp",   "wire",       "card",   "drift"});
  ModuleSpec module;
  auto& [hardware, surroundings] = module;
  hardware.type = node["type"].Integer(0, qxadc::kTypeCount - 1);
  hardware.serial = node["serial"].Integer(0, kLargestInteger);
  hardware.wire = ReadWire(node, hardware.type);
  const bool takes_any_number = hardware.wire && !node["number"].Exists();
  hardware.number = takes_any_number ? kAnyNumber : ReadNumber(node["number"], hardware.type, earlier);
  const int outputs = node["dac"]["outputs"].Integer(1, qxadc::kMaxDacOutputs, 1);
  const std::optional<Model> model = hardware.wire ? ModelOf(hardware.type, *hardware.wire, outputs) : std::nullopt;
  hardware.adc = model ? ReadConverter(node, std::nullopt, model->adc_bits, model->adc_range_v)
                       : ReadConverter(node, std::nullopt);
  hardware.dac = ReadDac(node["dac"], model);
  hardware.speed = ReadSpeed(node["drift"]);
  hardware.digital_mode = node["digital_mode"].Flag();
  hardware.clock = static_cast<ClockAccess>(node["clock"].Choice({"command", "block", "none"}));
  hardware.time_codes = ReadTimeCodes(node["time_codes"], hardware.adc.bits);
  hardware.sensor = ReadSensor(node["sensor"], hardware.type);
  hardware.trace_path = ReadTracePath(node["trace"], folder, earlier);
  hardware.card = ReadCard(node, folder);
  hardware.network = node["network"].Exists();
  if (hardware.network && !qxadc::IsNetworkType(hardware.type)) node["network"].Refuse("у этого типа нет сети");

  surroundings.inputs = ReadInputs(node["inputs"], hardware, model, folder);
  surroundings.wire_faults = ReadWireFaults(node);
  surroundings.digital_input = node["digital_input"].Integer(0, kLargestInteger, 0);
  surroundings.link_lost = node["network"].Choice({"ready", "lost"}) != 0;
  surroundings.gps = ReadGps(node["gps"], folder);
  surroundings.ptp = ReadPtp(node["ptp"]);
  hardware.has_gps = surroundings.gps.has_value();
  hardware.has_ptp = surroundings.ptp.has_value();

  const int channels = hardware.adc.channels = static_cast<int>(surroundings.inputs.size());
  hardware.channels = ReadChannels(node["channels"], channels);
  if (model) CheckAgainstModel(node, hardware, *model);
  if (hardware.wire) CheckLink(node, hardware, earlier);
  const qxadc::RateLaw law = model ? model->rate_law : hardware.type;
  const auto codes = qxadc::NearestAdcCodes(law, hardware.adc.rate_hz, channels);
  CheckRate(node, hardware.adc.rate_hz, *qxadc::AdcRateHz(law, codes, channels));
  if (std::ranges::count(earlier, hardware, &ModuleSpec::hardware) > 0) node["serial"].Refuse("такой модуль уже есть");
  return module;
}

}  // namespace

Rig ParseRig(const QByteArray& json, const QString& folder) {
  const JsonNode root = JsonNode::Parse(json);
  root.CheckKeys({"modules", "boards", "gateway_adapter"});  // The last two are read in sensors/.
  RigFolder files(folder);
  Rig rig;
  for (const JsonNode& module : root["modules"].Items(qxadc::ModuleTable::kPlaces)) {
    rig.push_back(ReadModule(module, files, rig));
  }
  return rig;
}

}  // namespace qelora::simulator
