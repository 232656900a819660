#pragma once

#include <vector>

#include "automation/Filtration/stages.h"

/// What the filters allow at a source's rate.
namespace qelora::filtration {

struct CutoffRange {
  double lowest_hz;
  double highest_hz;
};

/// Of the two passes, and of the reciprocal of the envelope's time.
CutoffRange CutoffsAt(double rate_hz);
std::vector<double> OctaveCentresAt(double rate_hz, dsp::OctaveFraction fraction);

/// Gives the stages that are on the values that their designs really use.
void FitToRate(Stages& stages, double rate_hz);

}  // namespace qelora::filtration
