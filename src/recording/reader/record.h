#pragma once

// What the player needs to know of record folders.

#include <QString>
#include <cstdint>
#include <optional>
#include <vector>

#include "formats/signal_samples.h"

namespace qelora::reader {

struct RecordedChannel {
  QString name;
  QString start;  ///< Date and time as the header has them.
  QString samples_path;
  formats::SampleCoding coding = {};
  double rate_hz = 0;
  double duration_s = 0;  ///< 0 for a channel that cannot be played.

  bool operator==(const RecordedChannel&) const = default;
};

using Record = std::vector<RecordedChannel>;

/// The channels in the order in which the server plays them. **Deletes** each empty .ana file, and its header.
Record ListRecord(const QString& folder);

/// Where playback ends: with the first channel, or with the longest when the first cannot be played.
double DurationS(const Record& record);

/// The start in the folder's first header, in whole seconds since 1970. 0 without a header; later than any time when
/// the header has no readable start.
std::int64_t RecordStartTime(const QString& folder);

/// Of this folder, those beside it and the two above it, the one whose record starts next after this time.
std::optional<QString> NextRecord(const QString& folder, std::int64_t start_time);

/// The folder itself, or that of a file, with "/" at the end.
QString FolderOf(const QString& path);

}  // namespace qelora::reader
