#pragma once

#include <QString>
#include <span>
#include <vector>

#include "activex/glchart/glchart_ctrl.h"
#include "analysis/common/level_axis.h"

namespace qelora::analysis {

struct SpectrumAxis {
  /// The axis begins at 0.
  double end_hz = 0;
  /// What is in view at first. Bands that lie at their frequencies, not at equal steps, are all in view.
  double view_start_hz = 0;
  double view_span_hz = 0;
};

/// A curve that is drawn as a line over the spectrum.
struct ExtraCurve {
  const char* name;
  activex::OleColor color;
};
inline constexpr ExtraCurve kMaximumCurve{"Макс", 0xFF0000};
inline constexpr ExtraCurve kMinimumCurve{"Мин", 0xFF00FF};
inline constexpr ExtraCurve kAverageCurve{"Сред", 0x007F7F};

/// What the analysers' main charts share: curve 0 is the spectrum, drawn as filled steps, and the user's view of an
/// axis stays until the axis's range changes.
class AnalyserChart : public glchart::CGlchartCtrl {
 public:
  void SetLevelAxis(const LevelAxis& axis);
  /// After the axes are set: takes over a stored look, and the stored view of each axis that still has the same range.
  void Restore(const glchart::GraphBlock& stored);

 protected:
  AnalyserChart();

  /// Bands have coordinates, one more than there are points.
  void SetSpectrumAxis(int points, const SpectrumAxis& axis, std::span<const float> coordinates_hz = {});
  /// Whether the levels in view are still those that the axis begins with.
  bool ShowsUsualLevels() const;
  void ShowUsualLevels() { ViewLevels(); }
  /// Makes these the curves from 1 on.
  void SetExtraCurves(std::vector<ExtraCurve> curves);
  /// The read-out of each is its name and this format.
  void FormatExtraCurves(const QString& level_format);
  /// An empty curve is hidden.
  void ShowCurve(int curve, std::span<const float> values);

 private:
  void ViewFrequencies();
  void ViewLevels();

  SpectrumAxis frequencies_;
  LevelAxis levels_;
  std::vector<ExtraCurve> extra_curves_;
};

}  // namespace qelora::analysis
