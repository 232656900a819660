#pragma once

#include <QPoint>
#include <QTimer>
#include <functional>

#include "activex/chart/cursor_chase.h"
#include "activex/chart/scale_step.h"
#include "activex/glchart/model/chart_model.h"

namespace qelora::glchart {

/// What the left button and the wheel do to a model. Positions are the widget's.
class Interaction {
 public:
  /// `changed` is called whenever the model has to be shown again.
  Interaction(ChartModel& model, std::function<void()> changed);

  chart::Zone ZoneAt(QPoint position) const;

  /// In the plot the cursor makes a step towards the pointer and, after a pause, follows it until the release.
  void Press(QPoint position);
  void Drag(QPoint position);
  /// On the scales a click scrolls, zooms or fits the window.
  void Release(QPoint position);
  /// Opens or closes the balloon of the marker under `position`. False when there is none.
  bool ToggleToolTip(QPoint position);

  /// One notch; `forward` is away from the user.
  void TurnWheel(QPoint position, bool forward);
  /// Zooms X by a third in a smooth movement.
  void StartZoomAnimation(bool zoom_in);
  void MoveCursor(int points);

 private:
  void Apply(chart::ScaleStep step);
  void ChasePointer(int x);
  void ContinueZoomAnimation();
  void CursorMoved();

  ChartModel& model_;
  std::function<void()> changed_;
  chart::CursorChase chase_{[this](int x) { ChasePointer(x); }};
  QTimer zoom_timer_;
  int zoom_steps_left_ = 0;  ///< Negative ones zoom out.
  chart::Zone pressed_zone_ = chart::Zone::kNone;
};

}  // namespace qelora::glchart
