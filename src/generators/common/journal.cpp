#include "generators/common/journal.h"

#include <QDateTime>
#include <utility>

#include "generators/common/tables.h"

namespace qelora::shaker {
namespace {

constexpr int kTimeColumn = 1;
constexpr int kTestTimeColumn = 2;
constexpr int kMessageColumn = 4;

}  // namespace

Journal::Journal(QString clause_prefix)
    : clause_prefix_(std::move(clause_prefix)),
      list_(NewTable({{"цвет", 0}, {"время1", 70}, {"время2", 70}, {"Номер", 75}, {"Сообщение", 100}}, "journal")) {}

void Journal::Add(const JournalEntry& entry, const QString& test_time) {
  const QDateTime now = QDateTime::currentDateTime();
  const QString time = now.toString("HH:mm:ss");
  const QString clause = entry.clause > 0 ? clause_prefix_ + QString::number(entry.clause) : QString();
  const int row = list_->AppendRow({QString::number(entry.color), time, test_time, clause, entry.text});
  list_->item(row, kMessageColumn)->setToolTip(entry.text);
  list_->scrollToBottom();
  log_.AddRow(now.date(), time, test_time, entry.text);
  if (!std::exchange(told_of_log_, !log_.IsWhole()) && !log_.IsWhole()) {
    Add({"Ошибка! Невозможно записать файл логов", kFaultColor}, test_time);
  }
}

void Journal::AddToLog(const QString& text) {
  const int row = list_->rowCount() - 1;
  log_.AddRow(QDate::currentDate(), list_->Text(row, kTimeColumn), list_->Text(row, kTestTimeColumn), text);
}

}  // namespace qelora::shaker
