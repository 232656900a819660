#pragma once

#include <QByteArray>
#include <QByteArrayView>
#include <QString>
#include <span>

/// The encodings of files, shared blocks and wire messages.
namespace qelora::platform {

/// Windows-1251. A character that it lacks becomes "?".
QByteArray ToAnsi(QStringView text);
QString FromAnsi(QByteArrayView bytes);

/// CP866. A character that it lacks becomes "?".
QByteArray ToOem(QStringView text);
QString FromOem(QByteArrayView bytes);

/// The text of a fixed field, up to its terminator or its end: windows-1251 in an 8-bit field, else UTF-16.
QString ReadField(std::span<const char> field);
QString ReadField(std::span<const char16_t> field);

/// Stores as much of the text as fits before a terminator and zeroes the rest. False when the text was cut.
bool WriteField(std::span<char> field, QStringView text);
bool WriteField(std::span<char16_t> field, QStringView text);

/// An 8-bit path field holds the file system's bytes. A path that does not fit is refused and changes nothing.
QString ReadPathField(std::span<const char> field);
[[nodiscard]] bool WritePathField(std::span<char> field, const QString& path);

/// Makes sure that a field that came from outside ends within its bounds.
template <typename Char, std::size_t kSize>
void TerminateField(Char (&field)[kSize]) {
  field[kSize - 1] = 0;
}

}  // namespace qelora::platform
