#pragma once

#include <QTimer>

#include "analysis/windows/child_window.h"
#include "analysis/windows/level_history.h"

namespace qelora::analysis {

class NumberEdit;
struct PassThroughStyle;

/// The level of one line or band over minutes.
class PassThroughWindow : public ChildWindow {
  Q_OBJECT

 public:
  explicit PassThroughWindow(WindowContext& context);

  void Retitle() override;
  void Reset() override;
  void FollowPreferences(const WindowPreferences& earlier) override;
  void Feed(std::span<const float> values) override;
  void Skip(int results) override { history_.Append(0, {.blank = results, .rows = 0}); }

 protected:
  void OnStart() override;
  void OnOpened() override { TuneToCursor(); }
  void OnEnter() override;

 private:
  void AddControls();
  void Apply();
  void Tune(double frequency_hz, const char* bandwidth_format = "%.3f");
  void TuneToCursor();
  /// The length of history that the span box asks for.
  int TypedLength() const;
  int LimitStoredLength(int length) const;
  void StartHistory(int length);
  void SetLength(int length);
  void PaintHistory();
  void Save();

  const PassThroughStyle& style_;
  glchart::CGlchartCtrl* const chart_;
  NumberEdit* const bandwidth_;
  NumberEdit* const frequency_;
  NumberEdit* const span_;
  double frequency_hz_ = 0;
  LevelHistory history_;
  QTimer paint_soon_;  ///< Merges the painting of a burst of results.
};

}  // namespace qelora::analysis
