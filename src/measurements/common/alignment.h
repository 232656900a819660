#pragma once

#include <optional>
#include <vector>

#include "frame/block_reader.h"

namespace qelora::measurements {

/// Tells which blocks of several channels can be compared. The rings do not show a pause of the modules, and each
/// channel stops before it at a time of its own, so samples from before it are no longer those of the same moments.
class Alignment {
 public:
  /// Call it for each block, in order. False while the block reaches back beyond the last pause.
  bool Holds(dataport::CDataportCtrl& port, const frame::Block& block);

 private:
  /// Where a channel's first sample lies, after that of the first channel.
  struct Origin {
    std::optional<int> channel_id;
    double lag_s;
  };

  static constexpr double kAlways = -1;

  std::vector<Origin> origins_;
  double since_s_ = kAlways;
};

}  // namespace qelora::measurements
