#include "analysis/eventtrigger/waiting_files.h"

#include <algorithm>

namespace qelora::eventtrigger {

Stretch StretchToSave(std::int64_t start, std::int64_t end, int history) {
  const std::int64_t most = history * 4 / 5;
  const std::int64_t length = std::max<std::int64_t>(end - start, 1);
  if (5 * length <= most) return {start - 2 * length, start + 3 * length};
  const std::int64_t from = start - std::max<std::int64_t>(most - length, 0) / 2;
  return {from, from + most};
}

std::vector<Stretch> CContainerDTU::TakeDue(const CDetectorShiftEventtrigger& detector, bool all) {
  std::vector<Stretch> due;
  std::erase_if(waiting_, [&](const Stretch& wanted) {
    if (!all && wanted.to > detector.end() && wanted.from > detector.oldest() + detector.plan().block) return false;
    const std::int64_t from = std::max(wanted.from, detector.oldest());
    due.push_back({std::max(from, detector.first()), std::min(from + wanted.to - wanted.from, detector.end())});
    return true;
  });
  return due;
}

}  // namespace qelora::eventtrigger
