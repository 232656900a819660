#include "analysis/syncaverage/child_windows.h"

namespace qelora::syncaverage {

ChildWindows::ChildWindows(frame::CDialog_QEL& host, const Description& measured, const grid::CGridCtrl& main_graph)
    : measured_(measured),
      polar_(host),
      spectrum_(host, measured),
      section_(host, measured),
      flat_(host, analysis::SpectrogramForm::kFlat, measured, main_graph),
      relief_(host, analysis::SpectrogramForm::kRelief, measured, main_graph) {}

bool ChildWindows::SetsUpLevelCharts(const Settings& wanted) const {
  const Settings& shown = measured_.settings;
  const bool same_section = wanted.curves == shown.curves && wanted.section_points == shown.section_points;
  return (wanted.spectrum && !(spectrum_.IsOpen() && wanted.orders == shown.orders)) ||
         (wanted.sections && !(section_.IsOpen() && same_section));
}

void ChildWindows::Renew(const Description& earlier) {
  const Settings& settings = measured_.settings;
  const Settings& before = earlier.settings;
  const bool has_other_levels = !measured_.Continues(earlier) || settings.decibels != before.decibels;
  const bool has_other_curves = settings.curves != before.curves || settings.curve_orders != before.curve_orders ||
                                settings.section_points != before.section_points;
  if (settings.spectrum && (has_other_levels || !spectrum_.IsOpen())) spectrum_.Reset();
  if (settings.sections && (has_other_levels || has_other_curves || !section_.IsOpen())) section_.Reset();
  for (SpectrogramWindow* window : {&flat_, &relief_}) {
    const bool wanted = window == &flat_ ? settings.spectrogram : settings.spectrogram_3d;
    if (wanted && (has_other_levels || !window->IsOpen())) window->Reset();
  }
  for (const auto& [window, field] : switches_) settings.*field ? window->Open() : window->Close();
  Retitle();
}

void ChildWindows::Retitle() {
  polar_.Describe(measured_);
  spectrum_.Retitle();
  if (section_.IsOpen()) section_.Retitle();
  flat_.Retitle();
  relief_.Retitle();
}

void ChildWindows::Feed(const Average& average, std::span<const float> levels, const analysis::RowPlace& place) {
  spectrum_.Feed(levels);
  section_.Feed(levels, static_cast<float>(average.speed_rpm), place);
  flat_.Feed(levels, place);
  relief_.Feed(levels, place);
}

void ChildWindows::Collect(Settings& settings) const {
  for (const auto& [window, field] : switches_) settings.*field = window->IsOpen();
}

void ChildWindows::SetVisible(bool visible) {
  for (const auto& [window, field] : switches_) window->setVisible(visible && window->IsOpen());
  for (CutWindow* cut : {&flat_.cut(), &relief_.cut()}) cut->setVisible(visible && cut->IsOpen());
}

void ChildWindows::CloseAll() {
  for (const auto& [window, field] : switches_) window->Close();
}

}  // namespace qelora::syncaverage
