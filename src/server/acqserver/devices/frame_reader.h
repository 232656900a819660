#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

#include "qxadc/device_info.h"

namespace qelora::acqserver {

/// A stream handles at most this many frames at a time, which keeps them in the processor's cache.
inline constexpr std::size_t kFramesPerPiece = 2048;

/// Follows a module's position through its ring of interleaved samples, in whole frames.
template <typename Sample>
class FrameReader {
 public:
  /// A frame has 1 to kMaxAdcChannels samples. The reader stays `lag_frames` behind the module, which stands at word
  /// `start_word`.
  FrameReader(std::span<Sample> ring, std::size_t frame_samples, int start_word, std::size_t lag_frames = 0)
      : ring_(ring),
        frame_samples_(frame_samples),
        lag_(lag_frames * frame_samples % ring.size()),
        next_(Lagging(start_word)) {}

  std::size_t FrameSamples() const { return frame_samples_; }
  std::size_t RingFrames() const { return ring_.size() / frame_samples_; }

  /// How many samples lie before the module's position, which counts 16-bit words.
  std::size_t Unread(int module_word) const { return (Lagging(module_word) + ring_.size() - next_) % ring_.size(); }

  int NextWord() const { return static_cast<int>(next_ * sizeof(Sample) / sizeof(std::int16_t)); }

  /// Calls `take` with the next `frames` frames, a piece at a time.
  template <typename Take>
  void Read(std::size_t frames, Take take) {
    while (frames > 0) {
      const std::span<const Sample> piece = NextPiece(frames);
      take(piece);
      next_ = (next_ + piece.size()) % ring_.size();
      frames -= piece.size() / frame_samples_;
    }
  }

  /// Overwrites the next `count` samples without passing them.
  void Overwrite(std::size_t count, Sample value) {
    const std::size_t before_end = std::min(count, ring_.size() - next_);
    std::fill_n(ring_.begin() + next_, before_end, value);
    std::fill_n(ring_.begin(), count - before_end, value);
  }

  /// Overwrites one place in every frame of the coming lap.
  void OverwriteLap(std::size_t place, Sample value) {
    std::size_t index = next_ + place;
    for (; index < ring_.size(); index += frame_samples_) ring_[index] = value;
    for (index -= ring_.size(); index < next_; index += frame_samples_) ring_[index] = value;
  }

 private:
  std::size_t Lagging(int word) const {
    const std::size_t sample = static_cast<std::uint32_t>(word) * sizeof(std::int16_t) / sizeof(Sample);
    return (sample + ring_.size() - lag_) % ring_.size();
  }

  std::span<const Sample> NextPiece(std::size_t most_frames) {
    const std::span<const Sample> rest = ring_.subspan(next_);
    if (rest.size() >= frame_samples_) {
      return rest.first(std::min({most_frames, kFramesPerPiece, rest.size() / frame_samples_}) * frame_samples_);
    }
    const auto head = std::ranges::copy(rest, seam_.begin()).out;
    std::copy_n(ring_.begin(), frame_samples_ - rest.size(), head);
    return std::span(seam_).first(frame_samples_);
  }

  std::span<Sample> ring_;
  std::size_t frame_samples_;
  std::size_t lag_;
  std::size_t next_;
  std::array<Sample, qxadc::kMaxAdcChannels> seam_{};  ///< A frame that runs over the ring's end.
};

}  // namespace qelora::acqserver
