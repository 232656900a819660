#pragma once

#include <QImage>
#include <cstddef>

namespace qelora::chart {

/// Unchecked access to the pixels of an image that has 32 bits to each, and is neither copied nor replaced meanwhile.
class ImagePixels {
 public:
  explicit ImagePixels(QImage& image)
      : origin_(reinterpret_cast<QRgb*>(image.bits())), stride_(image.bytesPerLine() / std::ptrdiff_t{sizeof(QRgb)}) {}

  QRgb* At(int x, int y) const { return origin_ + y * stride_ + x; }
  /// From a pixel to the one below it.
  std::ptrdiff_t Stride() const { return stride_; }

 private:
  QRgb* origin_;
  std::ptrdiff_t stride_;
};

}  // namespace qelora::chart
