#include "simulator/term_reader.h"

#include <algorithm>
#include <cmath>

#include "platform/bytes.h"
#include "platform/files.h"

namespace qelora::simulator {
namespace {

constexpr int kMostTerms = 256;
constexpr int kMostSections = 8;
constexpr int kMostCoefficients = 3;
/// Above the square of any natural frequency in rad/s; eight sections of this gain still stay finite.
constexpr double kLargestCoefficient = 1e20;
constexpr qint64 kMostFileBytes = 256 << 20;
/// One sample at the highest rate.
constexpr double kShortestTimeS = 1e-6;

double ReadDelay(const JsonNode& term) {
  return term["delay"].Number(0, kLongestDelayS, 0);
}

double ReadDuration(const JsonNode& node, std::optional<double> fallback = {}) {
  return node.Number(kShortestTimeS, kLargestValue, fallback);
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

Recording ReadRecording(const JsonNode& node, RigFolder& folder) {
  node.CheckKeys({"path", "loop"});
  return {folder.ReadSamples(node["path"]), node["loop"].Flag()};
}

/// The coefficients by the power of s; the file has the highest first.
std::vector<double> ReadPolynomial(const JsonNode& node, int most) {
  std::vector<double> coefficients;
  for (const JsonNode& item : node.Items(most)) {
    coefficients.insert(coefficients.begin(), item.Number(-kLargestCoefficient, kLargestCoefficient));
  }
  if (coefficients.empty()) node.Refuse("ожидается хотя бы одно число");
  return coefficients;
}

Section ReadSection(const JsonNode& node) {
  node.CheckKeys({"b", "a"});
  const std::vector<double> a = ReadPolynomial(node["a"], kMostCoefficients);
  const std::vector<double> b = ReadPolynomial(node["b"], static_cast<int>(a.size()));
  const auto normalised = [&](double coefficient) {
    const double quotient = coefficient / a.back();
    if (!(std::abs(quotient) <= kLargestCoefficient)) node["a"].Refuse("первое число равно нулю или слишком мало");
    return quotient;
  };
  Section section{.order = static_cast<int>(a.size()) - 1};
  std::ranges::transform(b, section.b.begin(), normalised);
  std::transform(a.begin(), a.end() - 1, section.a.begin(), normalised);
  if (std::ranges::min(section.a) < 0) node["a"].Refuse("звено неустойчиво: полюс справа от мнимой оси");
  return section;
}

LoopSource ReadSource(const JsonNode& loop, const TermScope& scope) {
  const struct {
    const char* key;
    LoopSource::Kind kind;
    int count;
    const char* lack;
  } sources[] = {{"output", LoopSource::Kind::kOutput, scope.outputs, "у модуля нет ЦАП (ключ dac)"},
                 {"line", LoopSource::Kind::kLine, scope.lines, "у модуля этого типа нет цифровых линий"},
                 {"pwm", LoopSource::Kind::kPwm, scope.pwm_channels, "у модуля этого типа нет ШИМ"}};
  std::optional<LoopSource> named;
  for (const auto& [key, kind, count, lack] : sources) {
    const JsonNode number = loop[key];
    if (!number.Exists()) continue;
    if (named) number.Refuse("источник уже назван");
    if (count == 0) (kind == LoopSource::Kind::kOutput ? loop : number).Refuse(lack);
    named = {kind, number.Integer(0, count - 1)};
  }
  if (!named && scope.outputs == 0) loop.Refuse(sources[0].lack);
  return named.value_or(LoopSource());
}

Loop ReadLoop(const JsonNode& node, const TermScope& scope) {
  node.CheckKeys({"output", "line", "pwm", "gain", "delay", "filter"});
  Loop loop{ReadSource(node, scope), ReadValue(node["gain"], 1), ReadDelay(node)};
  if (!node["filter"].Exists()) return loop;
  for (const JsonNode& section : node["filter"].Items(kMostSections)) loop.filter.push_back(ReadSection(section));
  return loop;
}

Shape ReadShape(const QString& kind, const JsonNode& node, const TermScope& scope, std::uint64_t own_seed) {
  if (kind == "sine") return ReadWave<Sine>(node);
  if (kind == "square") return ReadWave<Square>(node);
  if (kind == "noise") return ReadNoise(node, own_seed);
  if (kind == "dc") return Dc{ReadValue(node)};
  if (kind == "file") return ReadRecording(node, scope.folder);
  if (kind == "loop") return ReadLoop(node, scope);
  node.CheckKeys({});
  return Ramp{};
}

Gate ReadGate(const JsonNode& node) {
  node.CheckKeys({"start", "length", "period"});
  const double period_s = ReadDuration(node["period"], Gate::kForever);
  const double length_s = ReadDuration(node["length"], period_s);
  if (length_s > period_s) node["length"].Refuse("длительность больше периода");
  return {node["start"].Number(0, kLargestValue, 0), length_s, period_s};
}

Term ReadTerm(const JsonNode& node, const TermScope& scope, std::uint64_t own_seed) {
  QStringList kinds = node.CheckKeys({"sine", "square", "noise", "dc", "ramp", "file", "loop", "gate", "decay"});
  kinds.removeOne("gate");
  kinds.removeOne("decay");
  if (kinds.size() != 1) node.Refuse("ожидается ровно один вид сигнала");
  Term term = ReadShape(kinds.first(), node[kinds.first()], scope, own_seed);
  if (node["gate"].Exists()) term.gate = ReadGate(node["gate"]);
  if (node["decay"].Exists()) term.decay_s = ReadDuration(node["decay"]);
  return term;
}

}  // namespace

double ReadValue(const JsonNode& node, std::optional<double> fallback) {
  return node.Number(-kLargestValue, kLargestValue, fallback);
}

QString RigFolder::ReadPath(const JsonNode& node) const {
  const QString path = node.Text({});
  if (path.isEmpty()) node.Refuse("ожидается путь к файлу");
  return QDir::cleanPath(folder_.absoluteFilePath(path));
}

std::shared_ptr<const std::vector<float>> RigFolder::ReadSamples(const JsonNode& node) {
  const QString path = ReadPath(node);
  auto& samples = samples_[path];
  if (samples) return samples;
  const std::optional<QByteArray> bytes = platform::ReadWholeFile(path, kMostFileBytes);
  if (!bytes) node.Refuse("ожидается обычный читаемый файл не больше 256 МБ");
  if (bytes->isEmpty() || bytes->size() % sizeof(float) != 0)
    node.Refuse("файл пуст, или его длина не кратна 4 байтам");
  std::vector<float> volts = platform::VectorFromBytes<float>(*bytes);
  if (!std::ranges::all_of(volts, [](float value) { return std::isfinite(value); })) {
    node.Refuse("в файле есть бесконечность или NaN");
  }
  return samples = std::make_shared<const std::vector<float>>(std::move(volts));
}

Input ReadInput(const JsonNode& terms, const TermScope& scope, std::uint64_t own_seed) {
  Input input;
  for (const JsonNode& term : terms.Items(kMostTerms)) input.push_back(ReadTerm(term, scope, own_seed + input.size()));
  return input;
}

}  // namespace qelora::simulator
