#include "analysis/crossspec/floating_windows.h"

namespace qelora::crossspec {
namespace {

using analysis::CrossPoint;
using analysis::Quantity;
using analysis::WindowKind;

/// Calls `visit(kind, flag)` for each window, in the order in which they open.
void ForEachWindow(auto& flags, auto visit) {
  visit(WindowKind::kRealGraph, flags.real_graph);
  visit(WindowKind::kImaginaryGraph, flags.imaginary_graph);
  visit(WindowKind::kPhaseGraph, flags.phase_graph);
  visit(WindowKind::kCoherenceGraph, flags.coherence_graph);
  visit(WindowKind::kResponseGraph, flags.response_graph);
  visit(WindowKind::kNyquist, flags.nyquist);
  visit(WindowKind::kNyquist3D, flags.nyquist_3d);
  const auto visit_row = [&](WindowKind first, auto& row) {
    for (int i = 0; i < std::ssize(row); ++i) visit(WindowKind{static_cast<int>(first) + i}, row[i]);
  };
  visit_row(WindowKind::kSpectrogram, flags.spectrograms);
  visit_row(WindowKind::kSpectrogram3D, flags.spectrograms_3d);
}

}  // namespace

FloatingWindows::FloatingWindows(frame::CDialog_QEL& host, glchart::CGlchartCtrl& main_chart)
    : windows_(analysis::Analyser::kCrossspec, host, main_chart) {
  const auto provide = [this](WindowKind kind, NyquistWindow::View view) {
    windows_.Provide(kind, [this, view](analysis::WindowContext& context) {
      return std::make_unique<NyquistWindow>(context, nyquist_, view);
    });
  };
  provide(WindowKind::kNyquist, NyquistWindow::View::kPlane);
  provide(WindowKind::kNyquist3D, NyquistWindow::View::kSpace);
  QObject::connect(&windows_, &analysis::ChildWindows::OwnNoiseToggled, [this](bool on) {
    own_noise_ = on;
    after_choosing_noise_();
  });
}

void FloatingWindows::Apply(const Settings& settings, const analysis::SpectrumInfo& info) {
  nyquist_.SetScale({.half_rate_hz = info.rate_hz / 2, .block_length = settings.block_length});
  windows_.Describe(info);
  ForEachWindow(settings.open, [this](WindowKind kind, std::int32_t flag) { windows_.SetOpen(kind, flag != 0); });
}

void FloatingWindows::Collect(Settings& settings) const {
  ForEachWindow(settings.open, [this](WindowKind kind, std::int32_t& flag) { flag = windows_.IsOpen(kind); });
  if (!settings.open.nyquist && !settings.open.nyquist_3d) return;
  settings.nyquist_first_line = nyquist_.band().first_line;
  settings.nyquist_line_count = nyquist_.band().line_count;
  settings.nyquist_square_scale = nyquist_.square_scale;
}

void FloatingWindows::Feed(const analysis::CrossSpectrum& spectrum, analysis::Fed fed) {
  for (const Quantity quantity : {Quantity::kLevel, Quantity::kReal, Quantity::kImaginary, Quantity::kPhase,
                                  Quantity::kCoherence, Quantity::kResponse}) {
    if (windows_.Wants(quantity)) windows_.Feed(quantity, Curve(spectrum, quantity), fed);
  }
  for (const WindowKind kind : {WindowKind::kNyquist, WindowKind::kNyquist3D}) {
    if (auto* diagram = static_cast<NyquistWindow*>(windows_.Find(kind))) {
      diagram->Plot(Curve(spectrum, Quantity::kReal), Curve(spectrum, Quantity::kImaginary));
    }
  }
}

std::vector<float> FloatingWindows::Curve(const analysis::CrossSpectrum& spectrum, Quantity quantity) const {
  switch (quantity) {
    case Quantity::kReal:
      return spectrum.Curve(&CrossPoint::Real);
    case Quantity::kImaginary:
      return spectrum.Curve(&CrossPoint::Imaginary);
    case Quantity::kPhase:
      return spectrum.Curve(&CrossPoint::PhaseDegrees);
    case Quantity::kCoherence:
      return spectrum.Curve(own_noise_ ? &CrossPoint::OwnNoise : &CrossPoint::Coherence);
    case Quantity::kResponse:
      return spectrum.Curve(&CrossPoint::ResponseModulus);
    default:
      return spectrum.Curve(&CrossPoint::Modulus);
  }
}

}  // namespace qelora::crossspec
