#include "recording/common/notes.h"

#include <QDir>

#include "platform/files.h"
#include "server/pathctl/pathctl.h"

namespace qelora::recording {
namespace {

constexpr char kPrefix[] = "inf";

QString Extension(NoteKind kind) {
  return kind == NoteKind::kText ? ".txt" : ".wav";
}

}  // namespace

QStringList ListNotes(const QString& folder, NoteKind kind) {
  if (folder.isEmpty()) return {};
  return QDir(folder).entryList({kPrefix + ('*' + Extension(kind))}, QDir::Files, QDir::Name | QDir::IgnoreCase);
}

QString NextNotePath(const QString& folder, NoteKind kind) {
  const QString name = pathctl::CPathctlCtrl::GetNextFileInDir(folder, kPrefix, Extension(kind));
  return folder.isEmpty() || name.isEmpty() ? QString() : QDir(folder).filePath(name);
}

std::optional<QString> ReadTextNote(const QString& path) {
  const std::optional<QByteArray> bytes = platform::ReadWholeFile(path);
  if (!bytes) return std::nullopt;
  return platform::DecodeTextFile(*bytes);
}

bool WriteTextNote(const QString& path, const QString& text) {
  return platform::WriteTextFile(path, text, platform::TextEncoding::kUtf8);
}

}  // namespace qelora::recording
