#include "activex/chart/picture.h"

#include <QtMath>

namespace qelora::chart {

bool FitPicture(QImage& picture, QSize size, double ratio) {
  const QSize pixels(qCeil(size.width() * ratio), qCeil(size.height() * ratio));
  if (picture.size() == pixels && picture.devicePixelRatio() == ratio) return false;
  picture = QImage(pixels, QImage::Format_RGB32);
  picture.setDevicePixelRatio(ratio);
  return true;
}

QRect PixelScale::Rect(const QRect& rect) const {
  const auto edge = [this](double logical) { return Truncate(std::floor(logical * ratio_ + 0.5)); };
  return {QPoint(edge(rect.left()), edge(rect.top())),
          QPoint(edge(rect.right() + 1.0) - 1, edge(rect.bottom() + 1.0) - 1)};
}

void ScaledCanvas::Frame(const QRect& rect, QRgb color, int width) {
  for (const int x : {rect.left(), rect.right() + 1 - width}) FillRect({x, rect.top(), width, rect.height()}, color);
  for (const int y : {rect.top(), rect.bottom() + 1 - width}) FillRect({rect.left(), y, rect.width(), width}, color);
}

}  // namespace qelora::chart
