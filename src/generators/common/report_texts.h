#pragma once

#include <QDateTime>
#include <QString>

/// The lines that describe a test in its windows and files.
namespace qelora::shaker {

/// "01:02:05".
QString DurationText(double seconds);
/// The date and time line.
QString MomentText(const QDateTime& moment);

struct TestFacts {
  QString project = {};  ///< The profile's path.
  QString module = {};   ///< Model and serial number.
  QString shaker = {};
  double elapsed_s = 0;
  double total_s = 0;

  QString DeviceText() const { return "Прибор: QEL " + module; }
  QString ShakerText() const { return "Вибростенд: " + shaker; }
  /// The two as a document has them, and as a table has.
  QString EquipmentText() const { return DeviceText() + ". " + ShakerText(); }
  QString EquipmentLine() const { return EquipmentText() + ". "; }
  QString TotalTimeText() const { return "Суммарное время испытаний: " + DurationText(total_s); }
  QString ElapsedTimeText() const { return "Прошедшее время испытаний: " + DurationText(elapsed_s); }
  /// The caption of a report's window.
  QString ReportTitle() const { return "Отчёт по проекту - " + project.section('/', -1); }
};

}  // namespace qelora::shaker
