#include "simulator/wire/buffers.h"

#include <algorithm>
#include <cmath>

namespace qelora::simulator {

AdcBuffer::AdcBuffer(std::size_t block_words, double words_per_s, std::uint64_t first_number)
    : block_words_(block_words),
      first_number_(first_number),
      numbers_(static_cast<std::size_t>(std::ceil(kHoldS * words_per_s / static_cast<double>(block_words))) + 1),
      // Most of it is never needed, and filling it would hold up the start of a fast module.
      words_(std::make_unique_for_overwrite<std::int16_t[]>(numbers_.size() * block_words)) {}

void AdcBuffer::Append(std::span<const std::int16_t> words, const WireFaults& faults) {
  while (!words.empty()) {
    const std::size_t count = std::min(words.size(), block_words_ - filled_words_);
    std::copy_n(words.begin(), count, Slot(kept_).begin() + filled_words_);
    words = words.subspan(count);
    filled_words_ = (filled_words_ + count) % block_words_;
    if (filled_words_ != 0) return;

    const bool is_lost = made_ >= faults.lose_after && made_ - faults.lose_after < faults.lose_count;
    const bool has_room = kept_ - taken_ + 1 < numbers_.size();
    if (!is_lost && has_room) numbers_[kept_++ % numbers_.size()] = first_number_ + made_;
    ++made_;
  }
}

std::optional<std::uint64_t> AdcBuffer::Take(std::span<std::int16_t> words) {
  if (taken_ == kept_) return std::nullopt;
  std::ranges::copy(Slot(taken_), words.begin());
  return numbers_[taken_++ % numbers_.size()];
}

std::span<std::int16_t> AdcBuffer::Slot(std::uint64_t count) {
  return {&words_[count % numbers_.size() * block_words_], block_words_};
}

void DacBuffer::Append(std::span<const std::int16_t> words) {
  const std::size_t late = std::min(missed_, words.size());
  missed_ -= late;
  words_.insert(words_.end(), words.begin() + late, words.end());
}

std::int16_t DacBuffer::Take() {
  if (words_.empty()) {
    ++missed_;
    return 0;
  }
  const std::int16_t word = words_.front();
  words_.pop_front();
  return word;
}

}  // namespace qelora::simulator
