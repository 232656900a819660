#pragma once

#include <memory>
#include <optional>

#include "analysis/modalscope/lists.h"
#include "analysis/modalscope/response_window.h"
#include "frame/calc_queue.h"

class QCheckBox;

namespace qelora::modalscope {

/// The spectra of both channels, each beside its resonances. It has captures analysed on a thread of its own.
class SpectrumWindow : public analysis::FloatingWindow {
 public:
  explicit SpectrumWindow(frame::CDialog_QEL& host);

  /// Returns at once. The window adds what its controls ask for to the request.
  void Analyse(const Source& source, AnalysisRequest request);

 private:
  using Job = std::pair<Source, AnalysisRequest>;
  using Outcome = std::pair<Source, Analysis>;

  void OnClosed() override;

  /// Takes a change of the controls over.
  void AnalyseAgain();
  void Show(const Outcome& outcome);
  void MoveCursorsTo(double frequency_hz);
  void ShowResponseWindow();
  void WriteCurvesFile();
  void WriteResonanceFile();

  ChartPair charts_{true};
  Pair<ResonanceList*> lists_ = {};
  QCheckBox* shock_spectra_;
  QCheckBox* decibels_;
  std::unique_ptr<AFCH> response_window_;
  /// The newest capture; none while the window is closed.
  std::optional<Job> job_;
  Source source_;
  Analysis analysis_;
  frame::CalcQueue<Job, Outcome> analyses_;
};

}  // namespace qelora::modalscope
