#include "server/acqserver/devices/time_code_tracker.h"

#include <algorithm>

namespace qelora::acqserver {

std::optional<TimeMark> TimeCodeTracker::Feed(std::span<const std::int32_t> words) {
  std::optional<TimeMark> mark;
  for (auto word = words.begin(); word != words.end(); ++word) {
    if (window_size_ == 0) {
      word = std::find_if(word, words.end(), [](std::int32_t sample) { return formats::IsTimeCodeStart(sample); });
      if (word == words.end()) break;
    }
    window_[window_size_++] = *word;
    if (window_size_ < window_.size()) continue;

    if (const auto found = formats::DecodeTimeCodePacket(window_)) {
      mark = TimeMark{words_fed_ + (word - words.begin()) + 1 - std::ssize(window_), found->packet.time_s};
      window_size_ = 0;
    } else {
      std::shift_left(window_.begin(), window_.end(), 1);
      --window_size_;
    }
  }
  words_fed_ += std::ssize(words);
  return mark;
}

}  // namespace qelora::acqserver
