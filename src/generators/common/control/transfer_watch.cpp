#include "generators/common/control/transfer_watch.h"

namespace qelora::shaker {

std::optional<JournalEntry> TransferWatch::Check(double transfer, int min_clause, int max_clause,
                                                 const QString& unit) const {
  const auto entry = [&](const char* format, double bound, int clause) {
    const QByteArray per_volt = unit.toUtf8() + "/В";
    return JournalEntry{QString::asprintf(format, transfer, per_volt.data(), bound, per_volt.data()), kRefusalColor,
                        clause};
  };
  if (is_on && transfer < min) {
    return entry("Коэффициент передачи %.2f %s меньше нижней границы %.2f %s", min, min_clause);
  }
  if (is_on && transfer > max) {
    return entry("Коэффициент передачи %.2f %s больше верхней границы %.2f %s", max, max_clause);
  }
  return std::nullopt;
}

}  // namespace qelora::shaker
