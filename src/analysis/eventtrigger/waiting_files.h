#pragma once

#include <cstdint>
#include <vector>

#include "analysis/eventtrigger/detector.h"

namespace qelora::eventtrigger {

/// Samples `from` to before `to`.
struct Stretch {
  std::int64_t from = 0;
  std::int64_t to = 0;

  bool operator==(const Stretch&) const = default;
};

/// What the file of an event should hold: two of its lengths before and after it, or as much around it as 0.8 of the
/// history allows, or else that much from its start.
Stretch StretchToSave(std::int64_t start, std::int64_t end, int history);

/// The event files that wait for the samples after their events.
class CContainerDTU {
 public:
  void Add(Stretch wanted) { waiting_.push_back(wanted); }

  /// Takes out those that are whole, or whose start is about to leave the history; with `all`, every one. They are
  /// cut to what the detector holds.
  std::vector<Stretch> TakeDue(const CDetectorShiftEventtrigger& detector, bool all);

 private:
  std::vector<Stretch> waiting_;
};

}  // namespace qelora::eventtrigger
