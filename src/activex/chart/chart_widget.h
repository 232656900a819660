#pragma once

#include <QWidget>
#include <optional>

#include "activex/chart/zones.h"

namespace qelora::chart {

/// What the chart widgets have in common: the input events that they tell their host about, and the zone's pointer.
/// A chart does its own handling of an event first, and then calls the handler here.
class ChartWidget : public QWidget {
  Q_OBJECT

 signals:
  /// `button` is 1 left, 2 right or 4 middle; `shift` a sum of 1 Shift, 2 Ctrl and 4 Alt.
  void MouseDown(int button, int shift, int x, int y);
  void MouseUp(int button, int shift, int x, int y);
  void DblClick();
  /// `key` is a Qt::Key; letters are the Latin ones under any keyboard layout.
  void KeyDown(int key, int shift);
  /// The wheel, or a key that steps the cursor, has been acted on.
  void MouseWheel();

 protected:
  /// The widget tracks the mouse, takes the focus by click or Tab, paints all its pixels, and grows with its layout.
  explicit ChartWidget(QWidget* parent);

  /// Gives the pointer the shape of `zone`.
  void ShowZone(Zone zone);
  /// Gives it a shape of the chart's own, until a zone is next shown.
  void ShowPointer(Qt::CursorShape shape);

  void mousePressEvent(QMouseEvent* event) override;
  void mouseReleaseEvent(QMouseEvent* event) override;
  void mouseDoubleClickEvent(QMouseEvent* event) override;
  /// Also passes the key on to the parent, which may want it for Escape or help.
  void keyPressEvent(QKeyEvent* event) override;

 private:
  std::optional<Zone> zone_;
};

}  // namespace qelora::chart
