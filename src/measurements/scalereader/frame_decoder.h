#pragma once

#include <QByteArray>
#include <optional>

namespace qelora::scalereader {

/// Finds the scales' frames in a stream that may begin anywhere, come in any pieces, and hold noise.
class FrameDecoder {
 public:
  /// The weight in grams of the newest valid frame that these bytes complete; empty when they complete none.
  std::optional<float> Feed(const QByteArray& bytes);

 private:
  /// Less than a frame.
  QByteArray rest_;
};

}  // namespace qelora::scalereader
