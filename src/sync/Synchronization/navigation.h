#pragma once

#include <array>
#include <cstdint>
#include <string_view>

#include "sync/Synchronization/datum.h"

namespace qelora::synchronization {

enum SentenceKind : std::uint32_t { kOtherSentence = 0, kGga = 1, kGsa = 2, kGsv = 4, kRmc = 8, kVtg = 16 };

inline constexpr int kListedSatellites = 36;

struct Satellite {
  int prn = 0;
  int azimuth_deg = 0;
  int elevation_deg = 0;
  int snr_db = 0;  ///< 0 for an empty entry, and for a satellite that is not heard.
  bool in_use = false;
};

struct UtcTime {
  int year = 0;   ///< From 1900.
  int month = 0;  ///< From 0.
  int day = 0;
  int hour = 0;
  int minute = 0;
  int second = 0;
  int hundredths = 0;  ///< The digits after the point, as a whole number.
};

/// What a receiver's sentences have told so far.
struct NavigationState {
  std::uint32_t present = 0;  ///< The `SentenceKind`s that have come.
  UtcTime utc;
  int quality = 0;   ///< 0: no fix.
  int fix_type = 0;  ///< 1 none, 2 two-dimensional, 3 three-dimensional.
  double pdop = 0;
  double hdop = 0;
  double vdop = 0;
  Position position;  ///< In WGS-84, but with the height above the sea.
  double speed_kmh = 0;
  double course_deg = 0;
  double declination_deg = 0;  ///< The magnetic course.
  int sat_in_use = 0;
  /// A receiver tells the satellites in use of each system in a sentence of its own. The count waits for as many as
  /// came the last time.
  int gsa_come = 0;
  int gsa_awaited = 0;
  int sat_in_view = 0;  ///< At most as many as the list holds.
  int gps_in_view = 0;
  int glonass_in_view = 0;
  std::array<Satellite, kListedSatellites> satellites = {};  ///< Those of GPS, then those of GLONASS.

  /// Seconds since 1970; 0 until a date has come.
  std::int64_t Time() const;
};

/// Merges a sentence whose checksum is right and returns its kind. One that is unknown or malformed changes nothing
/// and gives `kOtherSentence`.
SentenceKind MergeSentence(std::string_view sentence, NavigationState& state);

}  // namespace qelora::synchronization
