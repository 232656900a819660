#pragma once

#include <span>

#include "generators/common/curves.h"
#include "generators/randshake/target.h"

/// What the three charts of spectral densities have in common.
namespace qelora::randshake {

inline constexpr char kDensityUnit[] = "g^2/Гц";
inline constexpr char kCoarseFrequencyFormat[] = "Частота %7.2f Гц";

inline constexpr shaker::Color kToleranceColor = 0xFF00FF;
inline constexpr shaker::Color kTargetColor = 0xFF0000;

void SetUpDensityChart(glchart::CGlchartCtrl& chart, const QString& frequency_format);

/// Lays the chart over the target's band, with its scales, for so many curves. All curves are cleared.
void ShowBand(glchart::CGlchartCtrl& chart, const Target& target, const RandomProfile& profile, int curves);

/// Shows the profile's densities, and so much beside them. `ShowBand` does so without `extra`.
void FitHeight(glchart::CGlchartCtrl& chart, const Target& target, const RandomProfile& profile,
               const shaker::ExtraHeight& extra = {});

/// Curves `first` and `first` + 1.
void DrawTolerances(glchart::CGlchartCtrl& chart, int first, std::span<const float> upper,
                    std::span<const float> lower);
void DrawTarget(glchart::CGlchartCtrl& chart, int index, std::span<const float> density);

/// Keeps the user's zooming near the densities of the breakpoints. `top` gives the upper limit from the highest one.
void LimitZoom(glchart::CGlchartCtrl& chart, std::span<const PSDPOINT> points,
               double (*top)(double highest, bool is_linear));

}  // namespace qelora::randshake
