#pragma once

#include <QByteArray>
#include <QByteArrayView>
#include <QIODevice>
#include <QString>
#include <QStringList>
#include <optional>

namespace qelora::platform {

/// The last part of a path, with either kind of separator: a name that cannot lead out of a folder.
QString BareName(const QString& path);

/// The bytes of a regular file; empty when it cannot be read or is longer than `most_bytes`.
std::optional<QByteArray> ReadWholeFile(const QString& path, qint64 most_bytes = 256 << 20);

/// Writes all the bytes to a file that is open without a buffer. Otherwise its `errorString` is the system's reason. A
/// plain `write` has none when the disk fills in the midst of it, nor has the flush of a buffer.
[[nodiscard]] bool WriteAll(QIODevice& file, QByteArrayView bytes);

/// Writes aside and renames, so that the file is either the old one or whole. False when anything failed.
[[nodiscard]] bool ReplaceFile(const QString& path, QByteArrayView bytes);

/// Keeps the file as it is under its name with ".bak" added, also when it may not be read. False when that failed.
[[nodiscard]] bool KeepBackup(const QString& path);

enum class TextEncoding {
  kAnsi,  ///< windows-1251
  kUtf8,  ///< with a byte-order mark
};

/// The bytes of a text file: each "\n" becomes CR LF.
QByteArray EncodeTextFile(const QString& text, TextEncoding encoding);

/// The text of a file, with "\n" for its line ends. A UTF-8 or UTF-16 byte-order mark overrides `unmarked`.
QString DecodeTextFile(QByteArrayView bytes, TextEncoding unmarked = TextEncoding::kAnsi);

/// `ReplaceFile` of `EncodeTextFile`.
[[nodiscard]] bool WriteTextFile(const QString& path, const QString& text, TextEncoding encoding);

/// The lines of a text file, without their ends; empty when it cannot be read.
std::optional<QStringList> ReadTextLines(const QString& path, TextEncoding unmarked = TextEncoding::kAnsi);

}  // namespace qelora::platform
