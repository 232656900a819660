#pragma once

#include <QByteArray>
#include <deque>
#include <optional>

namespace qelora::scalereader {

/// Finds the scales' frames in a stream that may begin anywhere, come in any pieces, and hold noise. Nothing in a frame
/// tells that a digit was damaged on the line, so of the last three weights the middle one counts.
class FrameDecoder {
 public:
  /// The weight in grams; empty when these bytes show no frame to be whole. No bytes tell that the scales are silent.
  std::optional<float> Feed(const QByteArray& bytes);
  /// False until there are three.
  bool IsSure() const { return newest_.size() == kCompared; }

 private:
  static constexpr std::size_t kCompared = 3;

  /// At most a frame.
  QByteArray rest_;
  std::deque<float> newest_;
};

}  // namespace qelora::scalereader
