#include "sync/Synchronization/datum.h"

#include <cmath>
#include <iterator>
#include <numbers>

namespace qelora::synchronization {
namespace {

constexpr double kRadiansPerDegree = std::numbers::pi / 180;
constexpr double kArcSecondsPerRadian = 206264.806;
constexpr double kArcSecondsPerDegree = 3600;

struct Ellipsoid {
  double semi_major_m;
  double flattening;

  double EccentricitySquared() const { return flattening * (2 - flattening); }
};

constexpr Ellipsoid kWgs84Ellipsoid{6378137, 1 / 298.257223563};
constexpr Ellipsoid kKrassovsky{6378245, 1 / 298.3};
constexpr Ellipsoid kPz90Ellipsoid{6378136, 1 / 298.25784};

/// Shifts in metres and rotations in arc seconds. The difference of scale is taken as 0 throughout.
struct DatumStep {
  double dx, dy, dz;
  double wx, wy, wz;
  Ellipsoid from, to;
};

constexpr DatumStep kDatumSteps[] = {
    {-1.1, -0.3, -0.9, 0, 0, -0.2, kPz90Ellipsoid, kWgs84Ellipsoid},
    {-0.36, 0.08, 0.18, 0, 0, 0, kPz90Ellipsoid, kWgs84Ellipsoid},
    {1.07, 0.03, -0.02, 0, 0, 0.13, kPz90Ellipsoid, kPz90Ellipsoid},
    {23.93, -141.03, -79.98, 0, -0.35, -0.79, kKrassovsky, kPz90Ellipsoid},
    {24.83, -130.97, -81.74, 0, 0, -0.13, kKrassovsky, kPz90Ellipsoid},
    {25, -141, -80, 0, -0.35, -0.66, kKrassovsky, kPz90Ellipsoid},
    {25.9, -130.94, -81.76, 0, 0, 0, kKrassovsky, kPz90Ellipsoid},
};

enum DatumCode : int {
  kNoStep = -1,
  kWgs84ToPz90 = 1,
  kWgs84ToPz9002 = 3,
  kPz90ToSk42 = 11,
  kPz90ToSk95 = 13,
  kWgs84ToSk42 = 14,
  kWgs84ToSk95 = 15,
};

/// By `CoordSystem`.
constexpr struct {
  DatumCode from_wgs84;
  Ellipsoid ellipsoid;
} kSystems[] = {{kNoStep, kWgs84Ellipsoid},
                {kWgs84ToSk42, kKrassovsky},
                {kWgs84ToSk95, kKrassovsky},
                {kWgs84ToPz90, kPz90Ellipsoid},
                {kWgs84ToPz9002, kPz90Ellipsoid}};

struct Sines {
  explicit Sines(double degrees)
      : sin(std::sin(degrees * kRadiansPerDegree)), cos(std::cos(degrees * kRadiansPerDegree)) {}

  double sin;
  double cos;
};

/// The letters are the standard's: B is the latitude, L the longitude, N and M the radii of curvature.
Position TakeStep(const DatumStep& step, double sign, const Position& position) {
  const double a = (step.from.semi_major_m + step.to.semi_major_m) / 2;
  const double da = step.to.semi_major_m - step.from.semi_major_m;
  const double e2 = (step.from.EccentricitySquared() + step.to.EccentricitySquared()) / 2;
  const double de2 = step.to.EccentricitySquared() - step.from.EccentricitySquared();
  const Sines b(position.latitude_deg), l(position.longitude_deg);
  const double h = position.height_m;
  const double w2 = 1 - e2 * b.sin * b.sin;
  const double n = a / std::sqrt(w2);
  const double m = n * (1 - e2) / w2;

  const double outward_m = step.dx * l.cos + step.dy * l.sin;
  const double east_m = step.dy * l.cos - step.dx * l.sin;
  const double north_m =
      (n / a * e2 * da + (n * n / (a * a) + 1) * n * de2 / 2) * b.sin * b.cos - outward_m * b.sin + step.dz * b.cos;
  const double tilt = step.wx * l.sin - step.wy * l.cos;

  const double db = kArcSecondsPerRadian * north_m / (m + h) - tilt * (1 + e2 * (1 - 2 * b.sin * b.sin));
  const double dl = kArcSecondsPerRadian * east_m / ((n + h) * b.cos) +
                    b.sin / b.cos * (1 - e2) * (step.wx * l.cos + step.wy * l.sin) - step.wz;
  const double dh = -a / n * da + n * b.sin * b.sin * de2 / 2 + outward_m * b.cos + step.dz * b.sin -
                    n * e2 * b.sin * b.cos * tilt / kArcSecondsPerRadian;
  return {position.latitude_deg + sign * db / kArcSecondsPerDegree,
          position.longitude_deg + sign * dl / kArcSecondsPerDegree, h + sign * dh};
}

Geocentric ToGeocentric(const Ellipsoid& ellipsoid, const Position& position) {
  const Sines b(position.latitude_deg), l(position.longitude_deg);
  const double e2 = ellipsoid.EccentricitySquared();
  const double n = ellipsoid.semi_major_m / std::sqrt(1 - e2 * b.sin * b.sin);
  const double from_axis = (n + position.height_m) * b.cos;
  return {from_axis * l.cos, from_axis * l.sin, (n * (1 - e2) + position.height_m) * b.sin};
}

}  // namespace

Position TransformDatum(int code, const Position& position) {
  if (code == kWgs84ToSk42) return TransformDatum(kPz90ToSk42, TransformDatum(kWgs84ToPz90, position));
  if (code == kWgs84ToSk95) return TransformDatum(kPz90ToSk95, TransformDatum(kWgs84ToPz90, position));
  if (code < 0 || code / 2 >= std::ssize(kDatumSteps)) return position;
  return TakeStep(kDatumSteps[code / 2], code % 2 == 0 ? 1 : -1, position);
}

Position FromWgs84(const Position& position, CoordSystem system) {
  return TransformDatum(kSystems[static_cast<int>(system)].from_wgs84, position);
}

Geocentric GeodeticDifference(CoordSystem system, const Position& first, const Position& second) {
  const Ellipsoid& ellipsoid = kSystems[static_cast<int>(system)].ellipsoid;
  const Geocentric a = ToGeocentric(ellipsoid, first), b = ToGeocentric(ellipsoid, second);
  return {a.x - b.x, a.y - b.y, a.z - b.z};
}

}  // namespace qelora::synchronization
