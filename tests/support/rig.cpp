#include "support/rig.h"

#include <QFile>
#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <QLocale>
#include <QtDebug>
#include <numbers>
#include <stdexcept>

#include "platform/bytes.h"
#include "platform/event_log.h"
#include "platform/files.h"
#include "support/home.h"

namespace qelora::test {
namespace {

/// Fills %1, %2 and so on with numbers in full precision.
template <typename... Numbers>
QString Fill(const char* pattern, Numbers... numbers) {
  return QString(pattern).arg(QString::number(static_cast<double>(numbers), 'g', QLocale::FloatingPointShortest)...);
}

QString JsonText(const QJsonObject& object) {
  return QJsonDocument(object).toJson(QJsonDocument::Compact);
}

/// The members without their braces.
QString MembersText(const QJsonObject& members) {
  return JsonText(members).mid(1).chopped(1);
}

QString WithMembers(const QString& term, const QJsonObject& members) {
  return term.chopped(1) + ", " + MembersText(members) + '}';
}

QJsonArray JsonNumbers(const std::vector<double>& numbers) {
  QJsonArray array;
  for (const double number : numbers) array << number;
  return array;
}

QString LoopText(const char* source, int number, double gain, double delay_s, const RigFilter& filter) {
  QJsonArray sections;
  for (const auto& [b, a] : filter) sections << QJsonObject{{"b", JsonNumbers(b)}, {"a", JsonNumbers(a)}};
  return JsonText({{"loop", QJsonObject{{source, number}, {"gain", gain}, {"delay", delay_s}, {"filter", sections}}}});
}

/// s² + s ω / q + ω²
std::vector<double> Quadratic(double hz, double q) {
  const double omega = 2 * std::numbers::pi * hz;
  return {1, omega / q, omega * omega};
}

QString ModuleText(const RigModule& module) {
  QStringList inputs;
  for (const QString& input : module.inputs) inputs << '[' + input + ']';
  QStringList members{Fill(R"("type": %1, "serial": %2, "rate": %3, "bits": %4)", module.type, module.serial,
                           module.rate_hz, module.bits),
                      R"("inputs": [)" + inputs.join(", ") + ']'};
  if (module.dac_outputs > 0) {
    members << Fill(R"("dac": {"outputs": %1, "rate": %2, "bits": %3})", module.dac_outputs, module.dac_rate_hz,
                    module.dac_bits);
  }
  QJsonArray channels;
  for (const auto& [name, unit, sensitivity] : module.channels) {
    channels << QJsonObject{{"name", name}, {"unit", unit}, {"sensitivity", sensitivity}};
  }
  if (!channels.isEmpty()) members << MembersText({{"channels", channels}});
  if (!module.trace.isEmpty()) members << MembersText({{"trace", module.trace}});
  if (!module.more_keys.isEmpty()) members << module.more_keys;
  return '{' + members.join(", ") + '}';
}

}  // namespace

QString Sine(double hz, double peak_v, double degrees) {
  return Fill(R"({"sine": {"hz": %1, "peak": %2, "degrees": %3}})", hz, peak_v, degrees);
}

QString Square(double hz, double peak_v, double degrees) {
  return Fill(R"({"square": {"hz": %1, "peak": %2, "degrees": %3}})", hz, peak_v, degrees);
}

QString Noise(double rms_v, int seed, double delay_s) {
  return Fill(R"({"noise": {"rms": %1, "seed": %2, "delay": %3}})", rms_v, seed, delay_s);
}

QString Dc(double volts) {
  return Fill(R"({"dc": %1})", volts);
}

QString Ramp() {
  return R"({"ramp": {}})";
}

QString Loop(int output, double gain, double delay_s) {
  return Loop(output, gain, delay_s, {});
}

RigSection Lag(double time_constant_s) {
  return {{1}, {time_constant_s, 1}};
}

RigSection Resonance(double hz, double height) {
  constexpr double kQ = 10;
  return {Quadratic(hz, kQ / height), Quadratic(hz, kQ)};
}

RigSection LowPass(double hz, double q) {
  const std::vector<double> a = Quadratic(hz, q);
  return {{a.back()}, a};
}

QString Loop(int output, double gain, double delay_s, const RigFilter& filter) {
  return LoopText("output", output, gain, delay_s, filter);
}

QString LineLoop(int line, double gain, double delay_s, const RigFilter& filter) {
  return LoopText("line", line, gain, delay_s, filter);
}

QString PwmLoop(int channel, double gain, double delay_s, const RigFilter& filter) {
  return LoopText("pwm", channel, gain, delay_s, filter);
}

QString File(const QString& path, bool loop) {
  return JsonText({{"file", QJsonObject{{"path", path}, {"loop", loop}}}});
}

QString WriteSamples(const QString& name, std::span<const float> samples) {
  return WriteFile(ScratchPath(name), platform::BytesOf(samples).toByteArray());
}

QString Gated(const QString& term, double start_s, std::optional<double> length_s, std::optional<double> period_s) {
  QJsonObject gate{{"start", start_s}};
  if (length_s) gate["length"] = *length_s;
  if (period_s) gate["period"] = *period_s;
  return WithMembers(term, {{"gate", gate}});
}

QString Decaying(const QString& term, double decay_s) {
  return WithMembers(term, {{"decay", decay_s}});
}

QString Sum(const QStringList& terms) {
  return terms.join(", ");
}

RigModule StandardShaker(double g_per_volt) {
  constexpr double kDelayS = 0.002;
  constexpr double kNoiseG = 0.0005;
  RigModule shaker{.serial = 1515, .bits = 32, .dac_outputs = 1, .trace = ScratchPath("shaker")};
  const auto add_sensor = [&](const char* name, const RigFilter& filter) {
    shaker.channels.push_back({name, "g", kShakerVoltsPerG});
    shaker.inputs << Sum({Loop(0, g_per_volt * kShakerVoltsPerG, kDelayS, filter),
                          Fill(R"({"noise": {"rms": %1}})", kNoiseG * kShakerVoltsPerG)});
  };
  add_sensor(kShakerTable, {Resonance(500)});
  add_sensor(kShakerFixture, {Resonance(500), Resonance(1200)});
  add_sensor(kShakerSpecimen, {Resonance(500), LowPass(180, 10)});
  return shaker;
}

Rig::Rig(const std::vector<RigModule>& modules) : path_(ScratchPath("rig.json")) {
  Rewrite(modules);
  qputenv("QELORA_RIG", QFile::encodeName(path_));
}

Rig::~Rig() {
  constexpr std::size_t kMostRecords = 1000;
  for (const platform::EventRecord& record : platform::ReadEvents(kMostRecords)) {
    if (record.text.startsWith("qxhost: ")) qWarning().noquote() << record.text;
  }
}

void Rig::Rewrite(const std::vector<RigModule>& modules) const {
  RewriteText(RigText(modules));
}

void Rig::RewriteText(const QByteArray& json) const {
  if (!platform::ReplaceFile(path_, json)) throw std::runtime_error("cannot write " + path_.toStdString());
}

QByteArray RigText(const std::vector<RigModule>& modules) {
  QStringList texts;
  for (const RigModule& module : modules) texts << ModuleText(module);
  return QString(R"({"modules": [)" + texts.join(",\n") + "]}\n").toUtf8();
}

}  // namespace qelora::test
