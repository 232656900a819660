#pragma once

#include <QDate>
#include <QFile>
#include <QString>
#include <QStringList>

namespace qelora::shaker {

/// The file that keeps the journal of all runs of a program. Every line is handed to the system at once. What a full
/// disk refuses is written with a later line, or at the end.
class TestLog {
 public:
  ~TestLog() { WriteRest(); }

  /// A file above 4 MB becomes the ".old.log", and a new one is begun. False when it cannot be opened; nothing is
  /// written then.
  [[nodiscard]] bool Open(const QString& path);

  /// A row of the journal, with its two time columns.
  void AddRow(const QDate& date, const QString& time, const QString& test_time, const QString& text);
  void AddLines(const QStringList& lines);

  /// Whether the file has all lines.
  bool IsWhole() const { return unwritten_.isEmpty(); }

 private:
  void WriteRest();

  QFile file_;
  QByteArray unwritten_;
};

}  // namespace qelora::shaker
