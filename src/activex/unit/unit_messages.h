#pragma once

#include <QString>
#include <cstddef>
#include <vector>

namespace qelora::unit {

/// What a host asks of the program it runs. The codes are each program's own.
struct UnitCommand {
  int code = 0;
  double value = 0;
  QString text;              ///< Only for commands that name a file, a unit and the like.
  std::vector<float> array;  ///< Only for commands that bring a curve.

  /// The value without its fraction. Whatever a host sends, it is a valid int: NaN gives 0.
  int Integer() const;
};

/// What a hosted program hands to its host. The kinds are each program's own.
struct UnitResult {
  int kind = 0;
  std::vector<float> values;
};

/// The longest array that travels in either direction.
inline constexpr std::size_t kMostValues = 1 << 22;

}  // namespace qelora::unit
