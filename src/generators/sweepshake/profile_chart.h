#pragma once

#include "generators/common/curves.h"
#include "generators/sweepshake/frequency_curves.h"

/// The charts over frequency. Their first curves are the profile and its limits.
namespace qelora::sweepshake {

inline constexpr int kProfileCurveCount = 1 + kLimitsFromTop.size();

/// Logarithmic in both directions.
void SetUpFrequencyChart(glchart::CGlchartCtrl& chart);

/// Shows the whole band, and leaves so many empty curves after those of the profile. The Y window stays.
void DrawProfile(glchart::CGlchartCtrl& chart, const ProfileCurves& curves, Quantity unit, int further_curves);
/// Fits the Y window to the critical limits.
void FitToLimits(glchart::CGlchartCtrl& chart, const ProfileCurves& curves);

/// `DrawProfile` and `FitToLimits`. Without an interval the chart is left empty.
void DrawPreview(glchart::CGlchartCtrl& chart, const SweepProfile& profile, Quantity unit, int further_curves = 0);

}  // namespace qelora::sweepshake
