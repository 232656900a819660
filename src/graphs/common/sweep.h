#pragma once

#include <QList>
#include <algorithm>
#include <cmath>
#include <vector>

#include "frame/channel_list.h"

namespace qelora::graphs {

struct Trace {
  /// As it was when the samples were taken. A result file knows only its name and unit.
  frame::ChannelInfo channel = {};
  /// NaN where nothing was measured. Copies of a sweep share them, so that it goes from thread to thread in no time.
  QList<float> samples = {};

  /// Whether a range may be fitted to it: a few samples beside a pause say little of the signal.
  bool IsMostlyMeasured() const {
    return 2 * std::ranges::count_if(samples, [](float value) { return !std::isnan(value); }) > samples.size();
  }
};

/// What an oscilloscope shows at one time: traces of one length and rate, which end together.
struct Sweep {
  double rate_hz = 0;
  /// In the channels' time.
  double end_s = 0;
  std::vector<Trace> traces = {};

  int Length() const { return traces.empty() ? 0 : static_cast<int>(traces.front().samples.size()); }
  /// Whether anything has been measured.
  bool HasValues() const {
    return std::ranges::any_of(traces, [](const Trace& trace) {
      return std::ranges::any_of(trace.samples, [](float value) { return !std::isnan(value); });
    });
  }
};

}  // namespace qelora::graphs
