#pragma once

#include <QString>
#include <functional>
#include <optional>
#include <stop_token>

namespace qelora::scalereader {

/// They are called on the thread that reads.
struct ScaleHandlers {
  /// The name of the scales' port, after their first weight there. Empty when no port has scales.
  std::function<void(const std::optional<QString>& port_name)> on_found;
  /// The newest weight, a few times a second. NaN once the scales have been silent for 3 s.
  std::function<void(float grams)> on_weight;
};

/// Finds the scales and reads them until a stop is requested. It never writes to a port.
void ReadScales(const std::stop_token& stop, const ScaleHandlers& handlers);

}  // namespace qelora::scalereader
