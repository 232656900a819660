#pragma once

// The notes in a record's folder: inf1.txt, inf2.txt ... and inf1.wav, inf2.wav ...

#include <QString>
#include <QStringList>
#include <optional>

namespace qelora::recording {

enum class NoteKind { kText, kVoice };

/// The file names of a folder's notes, in any case, sorted.
QStringList ListNotes(const QString& folder, NoteKind kind);

/// The path for a new note; empty when none can be named.
QString NextNotePath(const QString& folder, NoteKind kind);

/// The text with "\n" for line ends: UTF-8 after a byte-order mark, else windows-1251. Empty when it cannot be read.
std::optional<QString> ReadTextNote(const QString& path);

/// Replaces the note with UTF-8 text.
[[nodiscard]] bool WriteTextNote(const QString& path, const QString& text);

}  // namespace qelora::recording
