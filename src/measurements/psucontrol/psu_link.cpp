#include "measurements/psucontrol/psu_link.h"

#include <QRegularExpression>
#include <cmath>

#include "platform/numbers.h"
#include "platform/text.h"

namespace qelora::psucontrol {
namespace {

constexpr std::chrono::milliseconds kAnswerTimeout{3100};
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

}  // namespace

std::optional<QString> PsuLink::CheckModel() {
  const QRegularExpressionMatch model = QRegularExpression(R"(LPS[-\w]*)").match(Exchange("MODEL").value_or(QString()));
  if (!model.hasMatch()) return std::nullopt;
  return model.captured();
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
  // A late answer to an earlier command must not acknowledge this one.
  line_.Read();
  if (!line_.Write(command.toLatin1() + "\r\n", kWriteTimeout)) return std::nullopt;
  const QByteArray answer = ReadAnswer();
  if (!answer.contains("OK")) return std::nullopt;
  return platform::FromAnsi(answer);
}

QByteArray PsuLink::ReadAnswer() {
  QByteArray answer = line_.Read(kAnswerTimeout);
  while (!answer.isEmpty() && answer.size() < kLongestAnswer) {
    const QByteArray more = line_.Read(answer.endsWith("OK\r\n") ? kPauseAfterOk : kLongestPause);
    if (more.isEmpty()) break;
    answer += more;
  }
  return answer.left(kLongestAnswer);
}

}  // namespace qelora::psucontrol
