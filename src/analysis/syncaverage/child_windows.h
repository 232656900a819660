#pragma once

#include <array>
#include <span>

#include "analysis/syncaverage/curve_windows.h"
#include "analysis/syncaverage/section_window.h"
#include "analysis/syncaverage/spectrogram_window.h"

namespace qelora::syncaverage {

/// The five windows that the settings switch on.
class ChildWindows {
 public:
  /// All three outlive it.
  ChildWindows(frame::CDialog_QEL& host, const Description& measured, const grid::CGridCtrl& main_graph);

  /// Whether these settings open the spectrum or the section window, or give it another size.
  bool SetsUpLevelCharts(const Settings& wanted) const;
  /// Opens and closes windows as the settings say. A history begins anew only where its rows would no longer match.
  void Renew(const Description& earlier);
  /// Renews the captions and units.
  void Retitle();
  void FeedPeriod(std::span<const float> period) { polar_.Feed(period); }
  /// `levels` are the orders as they are to be shown.
  void Feed(const Average& average, std::span<const float> levels, const analysis::RowPlace& place);
  /// Writes which windows are open: the user may have closed some.
  void Collect(Settings& settings) const;
  /// Hides or shows the open windows, which stay open.
  void SetVisible(bool visible);
  void CloseAll();

 private:
  struct Switch {
    analysis::FloatingWindow* window;
    std::int32_t Settings::*field;
  };

  const Description& measured_;
  PolarWindow polar_;
  SpectrumWindow spectrum_;
  SectionWindow section_;
  SpectrogramWindow flat_;
  SpectrogramWindow relief_;
  const std::array<Switch, 5> switches_{{{&polar_, &Settings::polar},
                                         {&spectrum_, &Settings::spectrum},
                                         {&section_, &Settings::sections},
                                         {&flat_, &Settings::spectrogram},
                                         {&relief_, &Settings::spectrogram_3d}}};
};

}  // namespace qelora::syncaverage
