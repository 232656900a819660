#pragma once

#include <QList>
#include <QString>
#include <vector>

namespace qelora::graphs {

struct Trace {
  QString name = {};
  QString unit = {};
  /// Copies of a sweep share them, so that it goes from thread to thread in no time.
  QList<float> samples = {};
};

/// What an oscilloscope shows at one time: traces of one length and rate, which end together.
struct Sweep {
  double rate_hz = 0;
  /// In the channels' time.
  double end_s = 0;
  std::vector<Trace> traces = {};

  int Length() const { return traces.empty() ? 0 : static_cast<int>(traces.front().samples.size()); }
};

}  // namespace qelora::graphs
