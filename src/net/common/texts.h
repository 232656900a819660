#pragma once

#include <QDeadlineTimer>
#include <QString>
#include <array>

namespace qelora::net {

/// The formats of a size in steps of 1024.
using SizeUnits = std::array<const char*, 5>;
inline constexpr SizeUnits kBareUnits{"%.0f", "%.2f К", "%.2f М", "%.2f Г", "%.2f Т"};
inline constexpr SizeUnits kByteUnits{"%.0f Байт", "%.2f КБ", "%.2f МБ", "%.2f ГБ", "%.2f ТБ"};

/// The next unit begins somewhat early: 1000 is "0.98 К".
QString FormatScaled(double value, const SizeUnits& units = kBareUnits);

/// The newest whole lines, up to 3000 characters.
class MessageLog {
 public:
  /// Adds the text, the local time and a line end.
  void AppendLogLine(const QString& text);
  const QString& Text() const { return text_; }

 private:
  QString text_;
};

void JournalInformation(const QString& text);
void JournalError(const QString& text);
/// Of an exception that ended a thread.
void JournalException(const QString& text);

/// Journals a recurring loss of data at most every half hour.
class LossJournal {
 public:
  void Report(const QString& text);

 private:
  QDeadlineTimer silence_;
};

}  // namespace qelora::net
