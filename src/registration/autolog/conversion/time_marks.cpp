#include "registration/autolog/conversion/time_marks.h"

#include <algorithm>
#include <array>

#include "formats/time_code.h"

namespace qelora::autolog {
namespace {

constexpr std::int64_t kPacketWords = formats::kTimeCodePacketWords;
constexpr std::int64_t kReadAheadWords = 1 << 14;

std::uint64_t StringOf(const formats::TimeCodePacket& packet) {
  std::array<std::int32_t, formats::kTimeCodeStringWords> words{};
  formats::EncodeTimeCodeBits(words, packet.time_s, packet.first_flag, packet.third_flag);
  std::uint64_t bits = 0;
  for (std::size_t bit = 0; bit < words.size(); ++bit) bits |= static_cast<std::uint64_t>(words[bit]) << bit;
  return bits;
}

}  // namespace

MarkFinder::MarkFinder(SampleSource<std::int32_t> source, int channels, int rate_hz)
    : source_(std::move(source)), channels_(channels), window_words_(std::int64_t{channels} * rate_hz) {}

void MarkFinder::ExtractTimeCodes(std::span<const std::int32_t> words, std::int64_t first,
                                  std::vector<TimeCodeMark>& marks) {
  const std::int64_t first_frame = first / channels_;
  std::int64_t index = std::max<std::int64_t>(next_word_ - first, 0);
  while (index < std::ssize(words)) {
    if (!formats::IsTimeCodeStart(words[index])) {
      ++index;
      continue;
    }
    const std::int64_t word = first + index;
    const std::int64_t end = std::min(word + window_words_, source_.Count());
    if (!packet_ || packet_->word < word) SeekPacket(word, end);
    if (packet_ && packet_->word + kPacketWords <= end) {
      marks.push_back({first_frame + static_cast<int>(index) / channels_, packet_->bits});
    }
    index += channels_;
  }
  next_word_ = first + index;
}

void MarkFinder::SeekPacket(std::int64_t from, std::int64_t end) {
  const auto pass = [this](std::int64_t count) {
    untried_ = untried_.subspan(std::min(count, std::ssize(untried_)));
    first_untried_ += count;
  };
  packet_.reset();
  if (from > first_untried_) pass(from - first_untried_);
  while (!packet_ && first_untried_ + kPacketWords <= end) {
    if (std::ssize(untried_) < kPacketWords) {
      untried_ = source_.Read(first_untried_, std::min(kReadAheadWords, source_.Count() - first_untried_));
      if (untried_.empty()) return;
    }
    const auto found = formats::DecodeTimeCodePacket(untried_);
    if (found) packet_ = {first_untried_ + static_cast<std::int64_t>(found->index), StringOf(found->packet)};
    pass(found ? found->index + 1 : untried_.size() - kPacketWords + 1);
  }
}

}  // namespace qelora::autolog
