#include "generators/common/control/transfer_watch.h"

namespace qelora::shaker {

std::optional<JournalEntry> TransferWatch::Check(double transfer, int min_clause, int max_clause) const {
  if (is_on && transfer < min) {
    return JournalEntry{
        QString::asprintf("Коэффициент передачи %.2f g/В меньше нижней границы %.2f g/В", transfer, min), kRefusalColor,
        min_clause};
  }
  if (is_on && transfer > max) {
    return JournalEntry{
        QString::asprintf("Коэффициент передачи %.2f g/В больше верхней границы %.2f g/В", transfer, max),
        kRefusalColor, max_clause};
  }
  return std::nullopt;
}

}  // namespace qelora::shaker
