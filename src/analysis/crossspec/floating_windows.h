#pragma once

#include <functional>
#include <vector>

#include "analysis/common/cross_spectrum.h"
#include "analysis/crossspec/nyquist_window.h"
#include "analysis/crossspec/settings.h"
#include "analysis/windows/child_windows.h"

namespace qelora::crossspec {

/// The fifteen floating windows: which flag opens which, and what each shows of a cross spectrum.
class FloatingWindows {
 public:
  FloatingWindows(frame::CDialog_QEL& host, glchart::CGlchartCtrl& main_chart);

  /// Tells the windows what is measured, and opens or closes them as the settings say.
  void Apply(const Settings& settings, const analysis::SpectrumInfo& info);
  /// Writes what the user has done to them.
  void Collect(Settings& settings) const;

  void Feed(const analysis::CrossSpectrum& spectrum, analysis::Fed fed = analysis::Fed::kNew);
  void MoveTo(double end_s) { windows_.MoveTo(end_s); }
  void RestartTime() { windows_.RestartTime(); }
  void ClearHistories() { windows_.ClearHistories(); }
  /// What to do when the user has chosen to see the own noise in place of the coherence, or back.
  void AfterChoosingNoise(std::function<void()> action) { after_choosing_noise_ = std::move(action); }

  /// Null unless the window is open.
  analysis::ChildWindow* Find(analysis::WindowKind kind) const { return windows_.Find(kind); }
  /// A quantity as the windows show it: while the user wants the own noise, that stands in for the coherence.
  std::vector<float> Curve(const analysis::CrossSpectrum& spectrum, analysis::Quantity quantity) const;

 private:
  NyquistState nyquist_;
  analysis::ChildWindows windows_;
  bool own_noise_ = false;
  std::function<void()> after_choosing_noise_ = [] {};
};

}  // namespace qelora::crossspec
