#include "measurements/psucontrol/tests/simulated_supply.h"

#include <QRegularExpression>

namespace qelora::psucontrol {
namespace {

constexpr char kOk[] = "\r\nOK\r\n";

double LoadOhms(int output) {
  return output == 1 ? 10 : 100;
}

}  // namespace

SimulatedSupply::SimulatedSupply(const QString& port_name)
    : peer_(port_name, std::bind_front(&SimulatedSupply::Receive, this)) {}

void SimulatedSupply::Answer(const QString& command, const QByteArray& answer) {
  const std::lock_guard lock(mutex_);
  answers_[command] = answer;
}

void SimulatedSupply::BehaveAgain() {
  const std::lock_guard lock(mutex_);
  answers_.clear();
}

QStringList SimulatedSupply::Received() const {
  const std::lock_guard lock(mutex_);
  return received_;
}

QStringList SimulatedSupply::Changes() const {
  return Received().filter(QRegularExpression("^(?!MODEL|STATUS|VOUT|IOUT)"));
}

QByteArray SimulatedSupply::Receive(const QByteArray& bytes) {
  const std::lock_guard lock(mutex_);
  QByteArray answers;
  for (const char byte : bytes) {
    line_ += byte;
    if (!line_.endsWith("\r\n")) continue;
    received_ << std::exchange(line_, {}).chopped(2);
    answers += Execute(received_.back());
  }
  return answers;
}

QByteArray SimulatedSupply::Execute(const QString& command) {
  for (const auto& [start, answer] : answers_) {
    if (command.startsWith(start)) return answer;
  }
  if (command == "MODEL") return QByteArray("\r\nLPS-2") + kOk;
  if (command == "STATUS") return QByteArray::number(Status()).rightJustified(5) + kOk;
  if (const auto query = QRegularExpression("^([VI])OUT([12]) $").match(command); query.hasMatch()) {
    const int output = query.captured(2).toInt();
    const double reading = Volts(output) / (query.captured(1) == "V" ? 1 : LoadOhms(output));
    return QString::asprintf("%06.3f", reading).toLatin1() + kOk;
  }
  const auto change = QRegularExpression(R"(^(OUT|BEEP|TRACK|VDD|[VI]SET[12](?= )) ?(\d+(\.\d{3})?)$)").match(command);
  if (!change.hasMatch()) return "ERROR\r\n";
  settings_[change.captured(1)] = change.captured(2).toDouble();
  return kOk;
}

double SimulatedSupply::Volts(int output) {
  const QString number = QString::number(output);
  return settings_["OUT"] * std::min(settings_["VSET" + number], settings_["ISET" + number] * LoadOhms(output));
}

int SimulatedSupply::Status() {
  const bool on = settings_["OUT"] != 0;
  return (on && Volts(1) < settings_["VSET1"]) | (on && Volts(2) < settings_["VSET2"]) << 1 |
         (settings_["TRACK"] == 2) << 2 | (settings_["TRACK"] != 0) << 3 | (settings_["VDD"] != 0) << 4 |
         (settings_["VDD"] == 3) << 5 | on << 6 | (settings_["BEEP"] != 0) << 9;
}

}  // namespace qelora::psucontrol
