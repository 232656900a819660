#pragma once

#include <QString>
#include <vector>

#include "analysis/modalscope/worker.h"

/// A shock as the lists show it and as the unit host gets it.
namespace qelora::modalscope {

/// The rows of the parameter list.
enum Row {
  kAmplitude,
  kDip,
  kWidth50,
  kWidth10,
  kWidth0,
  kRise,
  kFall,
  kNoiseLevel,
  kThreshold,
  kIntegral,
  kDoubleIntegral,
  kFs,
  kTriggerTime,
  kSignalToNoise,
  kRule,
  /// These two have one figure, which stands on the reference's side.
  kRatio,
  kDelay,
  kRows,
};

struct Figure {
  double value = 0;
  QString text = {};
  QString unit = {};
};

using Figures = std::array<Pair<Figure>, kRows>;

Figures FiguresOf(const Shock& shock, const Sizes& sizes, const Pair<QString>& units);

/// The 30 figures in the order of the unit link.
std::vector<float> ResultsForHost(const Figures& figures);

}  // namespace qelora::modalscope
