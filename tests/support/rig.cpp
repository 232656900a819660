#include "support/rig.h"

#include <QFile>
#include <QLocale>
#include <QtDebug>
#include <stdexcept>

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
  return Fill(R"({"loop": {"output": %1, "gain": %2, "delay": %3}})", output, gain, delay_s);
}

QString Sum(const QStringList& terms) {
  return terms.join(", ");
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
