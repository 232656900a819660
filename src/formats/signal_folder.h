#pragma once

// The folder of a record: a pair of files for each channel. See docs/formats/signal-files.md.

#include <QString>
#include <vector>

namespace qelora::formats {

/// The NMEA text that came while the record was made.
inline constexpr char kGpsLogName[] = "GPSData.log";

/// The files of one channel.
struct SignalPair {
  int number = 0;
  QString header_path;
  QString samples_path;  ///< In a list: the .ana file, else the .wav file, else empty.

  bool operator==(const SignalPair&) const = default;
};

/// The channels of a record by rising number: one for each header from sig0001.anp to sig1000.anp, in any case.
std::vector<SignalPair> ListSignalPairs(const QString& folder);

/// The paths for `count` new channels: the lowest numbers above `last_number` that have no .ana file yet.
std::vector<SignalPair> FreeSignalPairs(const QString& folder, std::size_t count, int last_number = 0);

}  // namespace qelora::formats
