#pragma once

#include <QObject>
#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <span>

#include "analysis/common/picture_rows.h"
#include "analysis/windows/child_window.h"

namespace qelora::analysis {

/// The values 1 to 15 are the numbers by which the cross analysers know their windows.
enum class WindowKind {
  kRealGraph = 1,
  kImaginaryGraph,
  kPhaseGraph,
  kCoherenceGraph,
  kSpectrogram,  ///< of `Quantity::kLevel`
  kRealSpectrogram,
  kImaginarySpectrogram,
  kCoherenceSpectrogram,
  kSpectrogram3D,  ///< of `Quantity::kLevel`
  kRealSpectrogram3D,
  kImaginarySpectrogram3D,
  kCoherenceSpectrogram3D,
  kNyquist,    ///< the host's own: see `ChildWindows::Provide`
  kNyquist3D,  ///< likewise
  kResponseGraph,
  kPassThrough,
  kCepstrum,
};

/// Whether a result is new, or one that was fed before and is to be shown on another scale or in another window. The
/// histories have such a one already.
enum class Fed { kNew, kAgain };

/// All floating windows of one analyser. It makes each on first use, places it, captions and scales it, feeds it, tells
/// the launcher panel when it opens and closes, and closes it with the program. A host has it as a member:
///
///   // OnApplyParameters, once the main chart is set up
///   windows_.SetPreferences({.colour_view = s.colour_view != 0, ...});
///   windows_.Describe({.title = kTitle, .channel_title = name, .unit = unit, .rate_hz = rate_hz, ...});
///   windows_.SetOpen(WindowKind::kSpectrogram, s.spectrogram != 0);
///
///   // for every completed average (`Delivery::kEvery`)
///   windows_.Feed(Quantity::kLevel, spectrum);
///
///   // CollectSettings: the user may have closed or changed a window
///   s.spectrogram = windows_.IsOpen(WindowKind::kSpectrogram);
///   s.colour_view = windows_.preferences().colour_view;
///
/// A window takes its first view and its colours from the main chart, and a double click there tunes the pass-through
/// window. Everything but `Wants` is for the GUI thread.
class ChildWindows : public QObject {
  Q_OBJECT

 public:
  using Factory = std::function<std::unique_ptr<ChildWindow>(WindowContext&)>;

  ChildWindows(Analyser analyser, frame::CDialog_QEL& host, glchart::CGlchartCtrl& main_chart);
  ~ChildWindows() override;

  /// Says how to make a window of the host's own. The host feeds it itself, through `Find`.
  void Provide(WindowKind kind, Factory factory);

  /// Renews the open windows. Their histories start anew unless `info` continues the last one, so it is cheap to call
  /// this whenever settings are applied.
  void Describe(const SpectrumInfo& info);
  /// Starts the histories anew, for a change that `SpectrumInfo` does not show, such as a weighting, or a channel that
  /// is like the last one. Where a record begins or ends, they do so by themselves.
  void ClearHistories();

  /// Any values will do: the windows limit them. An open window follows what has changed.
  void SetPreferences(const WindowPreferences& preferences);
  const WindowPreferences& preferences() const { return context_.preferences; }

  /// Does nothing when the window already is so. The function graphs of a hosted cross analyser open unseen.
  void SetOpen(WindowKind kind, bool open);
  bool IsOpen(WindowKind kind) const { return Find(kind) != nullptr; }
  /// Whether a flat or a 3-D spectrogram is open: the analysers then refuse to change their resolution.
  bool HasOpenSpectrogram() const;
  /// Null unless the window is open.
  ChildWindow* Find(WindowKind kind) const;

  /// Whether an open window shows the quantity, so that it is worth computing. May be called from any thread.
  bool Wants(Quantity quantity) const;
  /// Hands one result to every open window that shows the quantity and is not stopped.
  void Feed(Quantity quantity, std::span<const float> values, Fed fed = Fed::kNew);
  /// To be called before the results that end at this time are fed: leaves blank in the histories what is missing
  /// between the last ones and these.
  void MoveTo(double end_s);
  /// For a measurement that was stopped: the histories go on with its next results, however late these are.
  void RestartTime() { clock_ = RowClock(context_.info.row_step_s); }

 signals:
  /// The user switched the box "Собственные шумы" of crossspec's coherence graph. It starts off.
  void OwnNoiseToggled(bool on);

 private:
  ChildWindow& Obtain(WindowKind kind);
  std::unique_ptr<ChildWindow> Make(WindowKind kind);
  void RenewWanted();
  /// Leaves the time of so many results blank in the histories.
  void Skip(int results);
  void CloseAll();

  WindowContext context_;
  std::map<WindowKind, Factory> factories_;
  std::map<WindowKind, std::unique_ptr<ChildWindow>> windows_;
  RowClock clock_;
  std::atomic<unsigned> wanted_ = 0;  ///< One bit for each `Quantity`.
};

}  // namespace qelora::analysis
