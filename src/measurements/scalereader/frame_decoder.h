#pragma once

#include <QByteArray>
#include <optional>

namespace qelora::scalereader {

/// Finds the scales' frames in a stream that may begin anywhere, come in any pieces, and hold noise.
class FrameDecoder {
 public:
  /// The weight in grams of the newest frame that these bytes show to be whole; empty when there is none.
  std::optional<float> Feed(const QByteArray& bytes);

 private:
  /// At most a frame.
  QByteArray rest_;
};

}  // namespace qelora::scalereader
