#pragma once

#include <QString>
#include <functional>

namespace qelora::recbrowse {

enum class FileKind { kUnknown, kTable, kSpectrogram, kSignal };

/// By the extension, in any letter case.
FileKind KindOf(const QString& path);

/// The file of the same name with another extension, which is given in small letters and found in any case.
QString SiblingFile(const QString& path, const QString& extension);

/// The path by which a document is known: absolute, and that of the header for either file of a signal pair.
QString DocumentPath(const QString& path);

/// Differs when a document's file, or the samples of a signal, have changed on disk.
QString FileStamp(const QString& path);

/// Told the percentage of a long job that is done, on the job's thread.
using Progress = std::function<void(int percent)>;

/// The same for a job that can be cancelled. False when it has been.
using KeepsOn = std::function<bool(int percent)>;

}  // namespace qelora::recbrowse
