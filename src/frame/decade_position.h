#pragma once

#include <cstdint>

#include "frame/block_reader.h"
#include "server/shared/ring_layout.h"

namespace qelora::frame {

/// Where a block ends, in samples of its decade since the first channel's origin. The difference between two blocks is
/// the number of new samples, also where a step is no whole number of them.
inline std::int64_t EndInDecade(const Block& block, int decade) {
  return (block.end - block.origin) / server::kDecadeFactors[decade];
}

}  // namespace qelora::frame
