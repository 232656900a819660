#pragma once

#include "activex/glchart/graph_block.h"

namespace qelora::analysis {

/// The range of a main chart's Y axis.
struct LevelAxis {
  /// From 0 to a channel's full scale, with some room to scroll above it.
  static LevelAxis Linear(double max_level) {
    constexpr double kHeadroom = 1.2;
    return {glchart::YData::kLinear, 0, kHeadroom * max_level, max_level};
  }
  static LevelAxis Decibels(double bottom, double top) { return {glchart::YData::kDecibel, bottom, top, top}; }

  glchart::YData data = glchart::YData::kDecibel;
  double bottom = 0;
  double top = 0;
  double top_in_view = 0;

  bool operator==(const LevelAxis&) const = default;
};

}  // namespace qelora::analysis
