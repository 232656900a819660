#include "net/common/texts.h"

#include <QDateTime>
#include <QLocale>
#include <cmath>

#include "platform/numbers.h"
#include "server/logviewctl/logviewctl.h"

namespace qelora::net {
namespace {

using logviewctl::CLogviewctlCtrl;
using logviewctl::EventType;

constexpr qsizetype kLongestLog = 3000;
constexpr std::uint32_t kExceptionEventId = 0xC0020014;
constexpr std::chrono::minutes kLossSilence{30};

}  // namespace

QString FormatScaled(double value, const SizeUnits& units) {
  if (!(value >= 1)) return platform::FormatNumber(QString(units[0]), 0);
  const int step = static_cast<int>(std::min(1.1 * std::log2(value) / 10, units.size() - 1.0));
  return platform::FormatNumber(QString(units[step]), std::ldexp(value, -10 * step));
}

void MessageLog::AppendLogLine(const QString& text) {
  if (text.isEmpty()) return;
  text_ += text + ' ' + QLocale::c().toString(QDateTime::currentDateTime(), "dd-MMM-yyyy HH:mm:ss") + '\n';
  if (text_.size() > kLongestLog) text_.remove(0, text_.indexOf('\n', text_.size() - kLongestLog) + 1);
}

void JournalInformation(const QString& text) {
  CLogviewctlCtrl::AddMessage(EventType::kSuccess, logviewctl::kInformationEventId, text);
}

void JournalError(const QString& text) {
  CLogviewctlCtrl::AddMessage(EventType::kError, logviewctl::kErrorEventId, text);
}

void JournalException(const QString& text) {
  CLogviewctlCtrl::AddMessage(EventType::kError, kExceptionEventId, text);
}

void LossJournal::Report(const QString& text) {
  if (!silence_.hasExpired()) return;
  JournalError(text);
  silence_.setRemainingTime(kLossSilence);
}

}  // namespace qelora::net
