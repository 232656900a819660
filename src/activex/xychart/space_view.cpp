#include <QMatrix4x4>
#include <QVector3D>
#include <algorithm>
#include <cmath>
#include <vector>

#include "activex/chart/picture.h"
#include "activex/xychart/depth_canvas.h"
#include "activex/xychart/gradient.h"
#include "activex/xychart/renderer.h"

namespace qelora::xychart {
namespace {

constexpr float kFieldOfViewDeg = 45;
constexpr float kNearestDepth = 0.001F;
constexpr float kAxisReach = 1.5F;

// The unturned box is seen from +y with z up, so that -x points to the right.
constexpr QVector3D kRight(-1, 0, 0);
constexpr QVector3D kUp(0, 0, 1);
constexpr QVector3D kTowardsEye(0, 1, 0);

constexpr float kLetterHeight = 0.06F;

/// The strokes of an axis's letter, in a box 4 wide and 6 high with y upwards.
std::vector<QLine> LetterStrokes(AxisId axis) {
  if (axis == kX) return {{0, 0, 4, 6}, {0, 6, 4, 0}};
  if (axis == kY) return {{0, 6, 2, 3}, {4, 6, 2, 3}, {2, 3, 2, 0}};
  if (axis == kZ) return {{0, 6, 4, 6}, {4, 6, 0, 0}, {0, 0, 4, 0}};
  return {{0, 6, 4, 6}, {2, 6, 2, 0}};
}

/// The largest square in the middle of the picture.
QRect Viewport(QSize size) {
  const int side = std::min(size.width(), size.height());
  return {(size.width() - side) / 2, (size.height() - side) / 2, side, side};
}

class SpaceView {
 public:
  SpaceView(const Model& model, QImage& picture)
      : model_(model),
        plane_(model.plane()),
        scale_(picture),
        viewport_(Viewport(picture.size())),
        centre_(QRectF(viewport_).center()),
        focal_pixels_(viewport_.width() / 2.0 / std::tan(qDegreesToRadians(kFieldOfViewDeg / 2))),
        canvas_(picture, viewport_) {
    const Camera& camera = model.camera;
    to_eye_.lookAt(kTowardsEye * camera.distance, {}, kUp);
    to_eye_.rotate(camera.about_x_deg, 1, 0, 0);
    to_eye_.rotate(camera.about_y_deg, 0, 1, 0);
    to_eye_.rotate(camera.about_z_deg, 0, 0, 1);
  }

  void DrawFrame() {
    const QRgb ink = activex::FromOleColor(model_.colors.grid).rgb();
    const QVector3D directions[] = {kRight, kUp, kTowardsEye};
    for (int i = 0; i < 3; ++i) {
      const QVector3D along = directions[i];
      const QVector3D across = directions[(i + 1) % 3];
      const QVector3D third = directions[(i + 2) % 3];
      for (const QVector3D offset : {across + third, across - third, third - across, -across - third}) {
        Line(Seen(offset - along), Seen(offset + along), ink, 1);
      }
      const QVector3D tip = along * kAxisReach;
      for (const QVector3D from : {-tip, tip - 0.05F * along + 0.01F * across, tip - 0.05F * along - 0.01F * across}) {
        Line(Seen(from), Seen(tip), ink, 2);
      }
    }
  }

  /// Runs from the oldest place to index 1.
  void DrawCurve() {
    const int count = model_.points.count();
    if (count < 1) return;
    const Gradient gradient(model_);
    QVector3D previous = Seen(Position(count - 1));
    for (int i = count - 2; i >= 1; --i) {
      const QVector3D next = Seen(Position(i));
      Line(previous, next, gradient[i], 1);
      previous = next;
    }
  }

  /// Each stands right of its arrow's tip and below it, and turns with the box.
  void DrawLetters() {
    constexpr QPoint kFromTip(4, -9);
    const QRgb ink = activex::FromOleColor(model_.colors.digits).rgb();
    for (const auto& [direction, axis] :
         {std::pair(kRight, plane_.horizontal), {kUp, plane_.vertical}, {kTowardsEye, *plane_.depth}}) {
      const auto seen = [this, tip = direction * kAxisReach](QPoint point) {
        return Seen(tip + (kRight * point.x() + kUp * point.y()) * kLetterHeight / 6);
      };
      for (const QLine& stroke : LetterStrokes(axis))
        Line(seen(stroke.p1() + kFromTip), seen(stroke.p2() + kFromTip), ink, 1);
    }
  }

 private:
  /// From -1 to 1 across the box.
  float Coordinate(AxisId axis, int index) const {
    if (axis == kTime) return 1 - 2.0 * (model_.points.count() - 1 - index) / model_.points.length();
    return 2 * model_.axes[axis].ShareOf(model_.points[axis][index]) - 1;
  }

  QVector3D Position(int index) const {
    return kRight * Coordinate(plane_.horizontal, index) + kUp * Coordinate(plane_.vertical, index) +
           kTowardsEye * Coordinate(*plane_.depth, index);
  }

  /// A position as the eye sees it: x to the right, y up, and z against the line of sight.
  QVector3D Seen(QVector3D position) const { return to_eye_.map(position); }
  static float Depth(QVector3D seen) { return -seen.z(); }

  DepthCanvas::Vertex Project(QVector3D seen) const {
    const double scale = focal_pixels_ / Depth(seen);
    return {{chart::Truncate(centre_.x() + seen.x() * scale), chart::Truncate(centre_.y() - seen.y() * scale)},
            1 / Depth(seen)};
  }

  /// Leaves out what lies behind the eye, and a line to a point that has no value.
  void Line(QVector3D from, QVector3D to, QRgb color, int width) {
    if (Depth(from) > Depth(to)) std::swap(from, to);
    if (Depth(to) < kNearestDepth || !std::isfinite((from + to).lengthSquared())) return;
    if (Depth(from) < kNearestDepth) {
      from += (to - from) * ((kNearestDepth - Depth(from)) / (Depth(to) - Depth(from)));
      from.setZ(-kNearestDepth);
    }
    canvas_.Line(Project(from), Project(to), color, scale_.Width(width));
  }

  const Model& model_;
  const Plane& plane_;
  const chart::PixelScale scale_;
  const QRect viewport_;
  const QPointF centre_;
  const double focal_pixels_;
  DepthCanvas canvas_;
  QMatrix4x4 to_eye_;
};

}  // namespace

void DrawSpaceView(const Model& model, QImage& picture) {
  SpaceView view(model, picture);
  view.DrawFrame();
  view.DrawCurve();
  view.DrawLetters();
}

}  // namespace qelora::xychart
