#include "measurements/scalereader/frame_decoder.h"

#include <algorithm>
#include <cstdint>

#include "platform/bytes.h"

namespace qelora::scalereader {
namespace {

constexpr std::uint8_t kMarker = 0xCD;
constexpr std::uint8_t kNegative = 1 << 0;
constexpr std::uint8_t kTenths = 1 << 3;

struct Frame {
  std::uint8_t marker;
  std::uint8_t digits[5];  ///< 0 to 9, the least significant first
  std::uint8_t unused[13];
  std::uint8_t flags;
};
constexpr qsizetype kFrameSize = 20;
static_assert(sizeof(Frame) == kFrameSize);

std::optional<float> GramsOf(const Frame& frame) {
  if (frame.marker != kMarker) return std::nullopt;
  int count = 0;
  for (int place = 1; const std::uint8_t digit : frame.digits) {
    if (digit > 9) return std::nullopt;
    count += digit * place;
    place *= 10;
  }
  if (frame.flags & kNegative) count = -count;
  return static_cast<float>(frame.flags & kTenths ? count / 10.0 : count);
}

}  // namespace

std::optional<float> FrameDecoder::Feed(const QByteArray& bytes) {
  rest_ += bytes;
  const bool is_silent = bytes.isEmpty();
  bool has_news = false;
  qsizetype start = 0;
  // The next marker, or a silence, tells that no byte is missing: the head of one frame and the tail of another would
  // pass for one.
  while (start + kFrameSize + (is_silent ? 0 : 1) <= rest_.size()) {
    const auto frame = platform::FromBytes<Frame>(QByteArrayView(rest_).sliced(start));
    const qsizetype end = start + kFrameSize;
    const bool is_whole = end == rest_.size() || static_cast<std::uint8_t>(rest_[end]) == kMarker;
    const std::optional<float> grams = is_whole ? GramsOf(frame) : std::nullopt;
    if (grams) {
      newest_.push_back(*grams);
      if (newest_.size() > kCompared) newest_.pop_front();
      has_news = true;
    }
    // A valid frame is passed whole, so that a byte inside it is never taken for a marker.
    start += grams ? kFrameSize : 1;
  }
  rest_.remove(0, is_silent ? rest_.size() : start);
  if (!has_news) return std::nullopt;
  std::deque<float> sorted = newest_;
  std::ranges::sort(sorted);
  return sorted[(sorted.size() - 1) / 2];
}

}  // namespace qelora::scalereader
