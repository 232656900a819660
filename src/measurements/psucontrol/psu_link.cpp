#include "measurements/psucontrol/psu_link.h"

#include <QDeadlineTimer>
#include <QRegularExpression>
#include <cmath>

#include "platform/numbers.h"
#include "platform/text.h"

namespace qelora::psucontrol {
namespace {

constexpr std::chrono::milliseconds kAnswerTimeout{3100};
/// For an answer that may well have come already.
constexpr std::chrono::milliseconds kUsualAnswerTime{500};
/// A slow supply answers commands that were given up before it tells its model.
constexpr int kMostEarlierAnswers = 3;
/// So long a silence ends an answer that has begun.
constexpr std::chrono::milliseconds kLongestPause{100};
/// A line "OK" is mostly the end, so after it only a few characters' time is waited for more.
constexpr std::chrono::milliseconds kPauseAfterOk{25};
constexpr std::chrono::milliseconds kWriteTimeout{1500};

constexpr int kLongestAnswer = 30;
constexpr int kNumberLength = 6;
constexpr int kShortestStatus = 8;

constexpr struct {
  const char* query;
  const char* set;
} kCommands[] = {{"VOUT1 ", "VSET1 "}, {"VOUT2 ", "VSET2 "}, {"IOUT1 ", "ISET1 "}, {"IOUT2 ", "ISET2 "}};

/// Of several answers that come together only the last can be to the last command.
QByteArray LastOf(const QByteArray& answers) {
  const qsizetype end = answers.lastIndexOf("OK");
  const qsizetype before = end > 0 ? answers.first(end).lastIndexOf("OK") : -1;
  if (before < 0) return answers;
  const QByteArray last = answers.mid(before + 2);
  return last.startsWith("\r\n") ? last.mid(2) : last;
}

}  // namespace

std::optional<QString> PsuLink::CheckModel() {
  static const QRegularExpression kModel(R"(LPS[-\w]*)");
  in_step_ = false;
  QByteArray answers;
  QDeadlineTimer deadline(kAnswerTimeout);
  std::chrono::milliseconds patience = kAnswerTimeout;
  int earlier_answers = 0;
  for (bool goes_on = Send("MODEL"); goes_on && !in_step_ && !deadline.hasExpired();) {
    const QByteArray answer = ReadAnswer(patience);
    goes_on = !answer.isEmpty();
    answers += answer;
    in_step_ = answers.contains("LPS") && answers.contains("OK");
    const bool is_busy = answer.contains("OK") && earlier_answers++ < kMostEarlierAnswers;
    patience = is_busy ? kAnswerTimeout : kUsualAnswerTime;
    if (is_busy) deadline.setRemainingTime(kAnswerTimeout);
  }
  if (!in_step_) return std::nullopt;
  if (on_answer_) on_answer_();
  return kModel.match(platform::FromAnsi(answers)).captured();
}

std::optional<float> PsuLink::QueryReading(Quantity quantity) {
  const QString answer = Exchange(kCommands[quantity].query).value_or(QString());
  const std::optional<double> magnitude = platform::LeadingNumber(answer.left(kNumberLength));
  if (!magnitude || !std::isfinite(static_cast<float>(*magnitude))) return std::nullopt;
  return static_cast<float>(quantity == kVoltage2 ? -*magnitude : *magnitude);
}

std::optional<unsigned> PsuLink::QueryStatus() {
  const QString answer = Exchange("STATUS").value_or(QString());
  const std::optional<std::int64_t> word = platform::LeadingInteger(answer.left(kNumberLength));
  if (answer.size() < kShortestStatus || !word || *word < 0) return std::nullopt;
  return static_cast<unsigned>(*word);
}

bool PsuLink::SetOutputs(bool on) {
  if (!on && !in_step_ && Send("OUT0")) ReadAnswer(kUsualAnswerTime);
  return Exchange(on ? "OUT1" : "OUT0").has_value();
}

bool PsuLink::SetBeep(bool on) {
  return Exchange(on ? "BEEP1" : "BEEP0").has_value();
}

bool PsuLink::SetTracking(int mode) {
  return Exchange("TRACK" + QString::number(mode)).has_value();
}

bool PsuLink::SetDigitalSupply(DigitalSupply kind) {
  return Exchange(kind == DigitalSupply::k5V ? "VDD5" : kind == DigitalSupply::k3V3 ? "VDD3" : "VDD0").has_value();
}

bool PsuLink::SetLimit(Quantity quantity, float value) {
  return Exchange(kCommands[quantity].set + platform::FormatNumber(u"%2.3f", std::abs(value))).has_value();
}

std::optional<QString> PsuLink::Exchange(const QString& command) {
  if (!in_step_ && !CheckModel()) return std::nullopt;
  in_step_ = false;
  // After an answer too many, nobody knows to which command the last ones belonged.
  if (!line_.Read().isEmpty() || !Send(command)) return std::nullopt;
  const QByteArray answer = LastOf(ReadAnswer(kAnswerTimeout));
  in_step_ = answer.contains("OK") && !answer.contains("LPS");
  if (!in_step_) return std::nullopt;
  if (on_answer_) on_answer_();
  return platform::FromAnsi(answer);
}

bool PsuLink::Send(const QString& command) {
  line_.Read();  // Whatever has come already is no answer to it.
  return line_.Write(command.toLatin1() + "\r\n", kWriteTimeout);
}

QByteArray PsuLink::ReadAnswer(std::chrono::milliseconds timeout) {
  QByteArray answer = line_.Read(timeout);
  while (!answer.isEmpty() && answer.size() < kLongestAnswer) {
    const QByteArray more = line_.Read(answer.endsWith("OK\r\n") ? kPauseAfterOk : kLongestPause);
    if (more.isEmpty()) break;
    answer += more;
  }
  return answer.left(kLongestAnswer);
}

}  // namespace qelora::psucontrol
