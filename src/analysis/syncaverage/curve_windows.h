#pragma once

#include <span>
#include <vector>

#include "activex/polar/polar_ctrl.h"
#include "analysis/syncaverage/description.h"
#include "analysis/syncaverage/growing_range.h"
#include "analysis/windows/floating_window.h"

/// The windows that show the latest average.
namespace qelora::syncaverage {

/// A chart of the levels of orders.
glchart::CGlchartCtrl* NewLevelChart();
/// Gives such a chart the unit and the kind of scale of the levels.
void DescribeLevels(glchart::CGlchartCtrl& chart, const Description& measured);

/// The period around a circle, over a toothed wheel if that is wanted.
class PolarWindow : public analysis::FloatingWindow {
 public:
  static constexpr char kTitle[] = "Полярные координаты";

  explicit PolarWindow(frame::CDialog_QEL& host);

  void Describe(const Description& measured);
  void Feed(std::span<const float> period);

 private:
  polar::CPolarCtrl* const plot_ = new polar::CPolarCtrl;
};

/// The orders as bars.
class SpectrumWindow : public analysis::FloatingWindow {
 public:
  /// `measured` outlives the window.
  SpectrumWindow(frame::CDialog_QEL& host, const Description& measured);

  void Retitle();
  /// Takes the number of orders over, and forgets their levels.
  void Reset();
  void Feed(std::span<const float> levels);

 private:
  const Description& measured_;
  glchart::CGlchartCtrl* const chart_ = NewLevelChart();
  std::vector<float> levels_;
  bool has_levels_ = false;  ///< Else they are all 0.
  GrowingRange range_;
};

}  // namespace qelora::syncaverage
