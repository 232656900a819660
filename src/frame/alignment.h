#pragma once

#include <limits>
#include <optional>
#include <span>
#include <vector>

#include "server/dataport/dataport.h"

namespace qelora::frame {

/// Tells which samples of several channels can be compared. The rings do not show a pause of the modules, and each
/// channel stops before it at a time of its own, so samples from before it are no longer those of the same moments.
class Alignment {
 public:
  /// Call it after each block. Later than any sample from before the last pause; `kAlways` when there was none.
  double Since(dataport::CDataportCtrl& port, std::span<const int> channels);

  static constexpr double kAlways = -std::numeric_limits<double>::infinity();

 private:
  /// Where a channel's first sample lies, after that of the first channel.
  struct Origin {
    std::optional<int> channel_id;
    double lag_s;
  };

  std::vector<Origin> origins_;
  double since_s_ = kAlways;
};

}  // namespace qelora::frame
