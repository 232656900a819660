#include "simulator/rig_file.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "platform/text.h"
#include "qxadc/module_table.h"
#include "qxadc/rates.h"

namespace qelora::simulator {
namespace {

constexpr int kLargestInteger = std::numeric_limits<int>::max();
constexpr double kLargestValue = 1e9;
constexpr int kMostTerms = 256;
constexpr int kSensorInputs = 4;

double ReadValue(const JsonNode& node, std::optional<double> fallback = {}) {
  return node.Number(-kLargestValue, kLargestValue, fallback);
}

double ReadDelay(const JsonNode& term) {
  return term["delay"].Number(0, kLongestDelayS, 0);
}

template <typename Wave>
Wave ReadWave(const JsonNode& node) {
  node.CheckKeys({"hz", "peak", "degrees"});
  return {node["hz"].Number(0, kLargestValue), ReadValue(node["peak"]), ReadValue(node["degrees"], 0)};
}

Noise ReadNoise(const JsonNode& node, std::uint64_t own_seed) {
  node.CheckKeys({"rms", "seed", "delay"});
  const std::uint64_t seed = node["seed"].Exists() ? node["seed"].Integer(0, kLargestInteger) : own_seed;
  return {node["rms"].Number(0, kLargestValue), seed, ReadDelay(node)};
}

Loop ReadLoop(const JsonNode& node, int outputs) {
  node.CheckKeys({"output", "gain", "delay"});
  if (outputs == 0) node.Refuse("у модуля нет ЦАП (ключ dac)");
  return {node["output"].Integer(0, outputs - 1, 0), ReadValue(node["gain"], 1), ReadDelay(node)};
}

Term ReadTerm(const JsonNode& node, const Hardware& hardware, std::uint64_t own_seed) {
  const QStringList kinds = node.CheckKeys({"sine", "square", "noise", "dc", "ramp", "loop"});
  if (kinds.size() != 1) node.Refuse("ожидается ровно один ключ");
  const QString& kind = kinds.first();
  const JsonNode term = node[kind];
  if (kind == "sine") return ReadWave<Sine>(term);
  if (kind == "square") return ReadWave<Square>(term);
  if (kind == "noise") return ReadNoise(term, own_seed);
  if (kind == "dc") return Dc{ReadValue(term)};
  if (kind == "loop") return ReadLoop(term, hardware.dac.channels);
  term.CheckKeys({});
  return Ramp{};
}

std::vector<Input> ReadInputs(const JsonNode& node, const Hardware& hardware) {
  const int most = hardware.digital_mode                ? qxadc::kDigitalModeBits
                   : hardware.type == qxadc::kTypeNerva ? kSensorInputs
                                                        : qxadc::kMaxAdcChannels;
  const std::uint64_t module_index = hardware.type * qxadc::kDspCount + hardware.number;
  std::vector<Input> inputs;
  for (const JsonNode& terms : node.Items(most)) {
    Input& input = inputs.emplace_back();
    for (const JsonNode& term : terms.Items(kMostTerms)) {
      // Above every seed that a file can give, and different for each term of the rig.
      const std::uint64_t own_seed = (module_index + 1) << 32 | inputs.size() << 16 | input.size();
      input.push_back(ReadTerm(term, hardware, own_seed));
    }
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

ModuleSpec ReadModule(const JsonNode& node, const Rig& earlier) {
  node.CheckKeys({"type", "serial", "number", "rate", "bits", "range", "dac", "inputs", "digital_mode", "digital_input",
                  "clock", "time_codes", "sensor", "network"});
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
  hardware.network = node["network"].Exists();
  if (hardware.network && !qxadc::IsNetworkType(hardware.type)) node["network"].Refuse("у этого типа нет сети");

  surroundings.inputs = ReadInputs(node["inputs"], hardware);
  surroundings.digital_input = node["digital_input"].Integer(0, kLargestInteger, 0);
  surroundings.link_lost = node["network"].Choice({"ready", "lost"}) != 0;

  const int channels = hardware.adc.channels = static_cast<int>(surroundings.inputs.size());
  const auto codes = qxadc::NearestAdcCodes(hardware.type, hardware.adc.rate_hz, channels);
  CheckRate(node, hardware.adc.rate_hz, *qxadc::AdcRateHz(hardware.type, codes, channels));
  return module;
}

}  // namespace

Rig ParseRig(const QByteArray& json) {
  const JsonNode root = JsonNode::Parse(json);
  root.CheckKeys({"modules"});
  Rig rig;
  for (const JsonNode& module : root["modules"].Items(qxadc::ModuleTable::kPlaces)) {
    rig.push_back(ReadModule(module, rig));
  }
  return rig;
}

}  // namespace qelora::simulator
