#pragma once

#include <array>
#include <optional>

namespace qelora::xychart {

/// The four axes. Points have a value on the first three; their place on the time axis follows from their index.
enum AxisId { kX, kY, kZ, kTime };
inline constexpr std::array kAllAxes{kX, kY, kZ, kTime};

/// A way to look at the curve.
struct Plane {
  int code;  ///< The value of `TypeCoord`.
  const char* name;
  AxisId horizontal;
  AxisId vertical;
  std::optional<AxisId> depth;  ///< Only the 3-D views have one.

  bool Is3D() const { return depth.has_value(); }
  bool IsTimePlot() const { return horizontal == kTime; }
  /// One coordinate against another, in two dimensions.
  bool IsFigure() const { return !Is3D() && !IsTimePlot(); }
};

inline constexpr std::array<Plane, 10> kPlanes{{{1, "XT", kTime, kX, {}},
                                                {2, "YT", kTime, kY, {}},
                                                {3, "ZT", kTime, kZ, {}},
                                                {4, "XY", kX, kY, {}},
                                                {5, "XZ", kX, kZ, {}},
                                                {6, "YZ", kY, kZ, {}},
                                                {8, "XYT", kX, kY, kTime},
                                                {9, "XZT", kX, kZ, kTime},
                                                {10, "YZT", kY, kZ, kTime},
                                                {16, "XYZ", kX, kY, kZ}}};

/// The plane of a `TypeCoord`; XT for a value that names none.
constexpr const Plane& PlaneOf(int code) {
  for (const Plane& plane : kPlanes) {
    if (plane.code == code) return plane;
  }
  return kPlanes.front();
}

}  // namespace qelora::xychart
