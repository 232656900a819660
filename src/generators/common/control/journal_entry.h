#pragma once

#include <QString>
#include <cstdint>

namespace qelora::shaker {

/// 0x00BBGGRR.
using Color = std::uint32_t;

// The colours of the journal's rows.
inline constexpr Color kEventColor = 0xFFFFFF;
inline constexpr Color kFaultColor = 0x9696FF;    ///< of a device, or a limit of the shaker
inline constexpr Color kRefusalColor = 0xB4B4FF;  ///< of a start, or trouble that pauses a test
inline constexpr Color kWarningColor = 0xC8C8FF;  ///< out of tolerance, or a file error

/// A row of the test journal.
struct JournalEntry {
  QString text;
  Color color = kEventColor;
  int clause = 0;  ///< Of the test procedure; 0 for none.
};

/// How a program journals an error code of the server.
struct ServerErrorStyle {
  QString advice = ". Перезапустите программу";
  Color color = 0x3C3CDC;
  int clause = 0;

  static QString Text(int code) { return QString::asprintf("Ошибка сервера %d", code); }
  JournalEntry Entry(int code) const { return {Text(code) + advice, color, clause}; }
};

}  // namespace qelora::shaker
