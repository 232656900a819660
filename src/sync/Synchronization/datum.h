#pragma once

#include <cstdint>

/// Geodetic coordinates in the systems of GOST R 51794.
namespace qelora::synchronization {

enum class CoordSystem : std::int32_t { kWgs84, kSk42, kSk95, kPz90, kPz9002 };

struct Position {
  double latitude_deg = 0;
  double longitude_deg = 0;
  double height_m = 0;
};

/// Metres along the axes through the Earth's centre.
struct Geocentric {
  double x = 0;
  double y = 0;
  double z = 0;
};

/// Moves a position to another datum by the differential formulas. An even code goes forward and the next one back:
/// 0 ПЗ-90 to WGS-84, 2 ПЗ-90.02 to WGS-84, 4 ПЗ-90 to ПЗ-90.02, 6 СК-42 and 8 СК-95 to ПЗ-90.02, 10 СК-42 and
/// 12 СК-95 to ПЗ-90. Codes 14 and 15 lead from WGS-84 to СК-42 and СК-95. Any other leaves the position as it is.
Position TransformDatum(int code, const Position& position);

Position FromWgs84(const Position& position, CoordSystem system);

/// `first` minus `second`, both on the system's ellipsoid.
Geocentric GeodeticDifference(CoordSystem system, const Position& first, const Position& second);

}  // namespace qelora::synchronization
