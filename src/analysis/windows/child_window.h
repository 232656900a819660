#pragma once

#include <span>

#include "analysis/windows/floating_window.h"
#include "analysis/windows/spectrum_info.h"

namespace qelora::glchart {
class CGlchartCtrl;
}

namespace qelora::analysis {

/// What the child windows of one analyser share. It outlives them.
struct WindowContext {
  Analyser analyser;
  frame::CDialog_QEL& host;
  glchart::CGlchartCtrl& main_chart;
  SpectrumInfo info = {};
  WindowPreferences preferences = {};
};

/// A floating window of a spectrum analyser, which `ChildWindows` captions, scales and feeds.
class ChildWindow : public FloatingWindow {
  Q_OBJECT

 public:
  /// Takes captions and units from `info()`. Called on opening and whenever that changes.
  virtual void Retitle() = 0;
  /// Takes sizes and axes from `info()` and the main chart, and forgets what was fed. Called on opening, before
  /// `Retitle`, and whenever the measurement changes.
  virtual void Reset() = 0;
  /// Follows `context().preferences`, which were `earlier` until now.
  virtual void FollowPreferences(const WindowPreferences& /*earlier*/) {}
  /// One result, never empty. Called only while the window is open and running.
  virtual void Feed(std::span<const float> /*values*/) {}
  /// So many results are missing. Called like `Feed`.
  virtual void Skip(int /*results*/) {}

 protected:
  explicit ChildWindow(WindowContext& context) : FloatingWindow(context.host), context_(context) {}

  WindowContext& context() const { return context_; }
  const SpectrumInfo& info() const { return context_.info; }

  /// The window's caption: the program's title, `subject` and the channel.
  QString Caption(const QString& subject) const;

 private:
  void OnOpening() final;

  WindowContext& context_;
};

}  // namespace qelora::analysis
