#pragma once

// The names of a card's files, and those that they get on the computer.

#include <QDateTime>
#include <QStringList>

namespace qelora::autolog {

inline constexpr char kParametersName[] = "config.par";
inline constexpr char kInfoName[] = "info.adc";
inline constexpr char kCalibrationName[] = "calibr.cfg";
inline constexpr char kGeneratorName[] = "dac.dat";

/// One of the three files that a recorder cannot do without.
bool IsConfigurationFile(const QString& name);

/// One of these, or the generator's signal: what belongs to the recorder and is no recording.
bool IsOwnFile(const QString& name);

/// Whether a name from a card stays inside the folder that it is appended to.
bool IsHarmlessName(const QString& name);

/// For a name that has passed `TakePartNumber`.
bool IsDataFile(const QString& name);

/// The number of a part of a split recording, whose name gets the first part's ".DAT". 0 for any other name.
int TakePartNumber(QString& name);

/// The order in which files are copied: each recording as .DAT, .001, .002 and so on.
bool CardFileNameLess(const QString& a, const QString& b);

/// A file's name cut to the card's eight and three letters, with "_" for what a card cannot store, and changed until
/// none of `taken` is the same. Only the recorder's own files keep their names, since they are meant to replace the
/// card's.
QString CardNameOf(const QString& name, const QStringList& taken);

/// The first half of the name of a recording's folder, from the recorder's line in the device list.
QString GetDeviceFolderCaption(const QString& caption);
/// Its second half.
QString RecordingStamp(const QDateTime& modified);

}  // namespace qelora::autolog
