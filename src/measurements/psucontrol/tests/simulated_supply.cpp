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

double SimulatedSupply::Setting(const QString& command) const {
  const std::lock_guard lock(mutex_);
  const auto setting = settings_.find(command);
  return setting != settings_.end() ? setting->second : 0;
}

void SimulatedSupply::CutLine(int after_bytes, std::chrono::milliseconds duration) {
  const std::lock_guard lock(mutex_);
  bytes_before_cut_ = after_bytes;
  cut_length_ = duration;
}

QByteArray SimulatedSupply::Receive(const QByteArray& bytes) {
  const std::lock_guard lock(mutex_);
  const Clock::time_point now = Clock::now();
  for (const char byte : bytes) {
    if (now < cut_until_) break;
    line_ += byte;
    if (bytes_before_cut_ > 0 && --bytes_before_cut_ == 0) cut_until_ = now + cut_length_;
    if (!line_.endsWith("\r\n")) continue;
    received_ << std::exchange(line_, {}).chopped(2);
    Send(Execute(received_.back()));
  }
  QByteArray arriving;
  for (; !on_their_way_.empty() && on_their_way_.front().first <= now; on_their_way_.pop_front()) {
    if (now >= cut_until_) arriving += on_their_way_.front().second;
  }
  return arriving;
}

void SimulatedSupply::Send(QByteArray answer) {
  const auto is_turn = [this](int period) { return is_disturbed_ && received_.size() % period == 0; };
  const auto up_to = [this](int bound) { return std::uniform_int_distribution(0, bound)(random_); };
  // The next answer on the line cannot overtake it.
  Clock::time_point due = on_their_way_.empty() ? Clock::now() : on_their_way_.back().first;
  if (received_.back() == "MODEL") due += model_delay_.load();
  if (received_.back().contains("OUT") && received_.back().endsWith(' ')) due += reading_delay_.load();
  if (is_turn(11)) due += std::chrono::milliseconds(up_to(200));
  if (is_turn(83)) due += std::chrono::milliseconds(3200);
  if (is_turn(23)) answer.replace(up_to(static_cast<int>(answer.size()) - 1), 1, up_to(1) ? "" : "7");
  on_their_way_.emplace_back(due, answer);
  if (is_turn(17)) on_their_way_.emplace_back(due + std::chrono::milliseconds(up_to(200)), answer);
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
