#pragma once

#include <cstdint>

#include "frame/block_reader.h"
#include "server/dataport/dataport.h"

namespace qelora::frame {

/// Where a block ends, in samples of its decade since the first channel's origin. The difference between two blocks is
/// the number of new samples, also where a step is no whole number of them.
inline std::int64_t EndInDecade(const dataport::CDataportCtrl& port, const Block& block, int decade) {
  const int channel = block.channels.front();
  const std::int64_t origin = dataport::SampleAtTime(port.OriginTime(channel), port.Frequency(channel));
  return (block.end - origin) / server::kDecadeFactors[decade];
}

}  // namespace qelora::frame
