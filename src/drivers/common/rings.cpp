#include "drivers/common/rings.h"

#include <algorithm>
#include <utility>

namespace qelora::drivers {
namespace {

/// Calls `visit` with the one or two pieces of `count` words of a ring, and with how many came before each. Returns
/// the position behind them.
template <typename Word, typename Visit>
std::size_t VisitRing(std::span<Word> ring, std::size_t position, std::size_t count, Visit visit) {
  const std::size_t before_end = std::min(count, ring.size() - position);
  visit(ring.subspan(position, before_end), 0);
  visit(ring.first(count - before_end), before_end);
  return (position + count) % ring.size();
}

}  // namespace

std::size_t ReadRing(std::span<const std::int16_t> ring, std::size_t position, std::span<std::int16_t> words) {
  return VisitRing(ring, position, words.size(),
                   [&](auto piece, std::size_t done) { std::ranges::copy(piece, words.begin() + done); });
}

void RingWriter::Describe(qxadc::DeviceInfoBlock& block) const {
  block.adc_words = words_;
  std::ranges::copy(lost_words_, block.adc_lost);
}

bool RingWriter::IsOfEarlierRun(std::uint64_t number, std::uint64_t due) {
  if (has_begun_ || number <= due || old_blocks_ == rule_.most_old_blocks) return false;
  // Two in a row tell of the blocks that were lost before them, unless the run before would have gone on so.
  const bool follows = number == std::exchange(last_old_, number) + 1;
  if (follows && number < end_before_ && number - due <= rule_.most_filled) return false;
  ++old_blocks_;
  return true;
}

RingWriter::Outcome RingWriter::Write(std::uint64_t number, std::span<const std::int16_t> words,
                                      std::span<std::int16_t> ring, std::size_t& position) {
  const std::uint64_t due = rule_.numbers_from_0 ? expected_ : expected_ + 1;
  if (IsOfEarlierRun(number, due)) return Outcome::kWritten;
  Outcome outcome = Outcome::kWritten;
  if (number > due) {
    const std::uint64_t lost = number - due;
    lost_ += lost;
    if (lost <= rule_.most_filled) {
      position = VisitRing(ring, position, lost * words.size() % ring.size(),
                           [](auto piece, std::size_t) { std::ranges::fill(piece, 0); });
      // The oldest stretch joins the next. What came between the two is given up, so that no lost word counts as one.
      if (lost_words_[0].end != 0) lost_words_[1].begin = lost_words_[0].begin;
      std::shift_left(lost_words_.begin(), lost_words_.end(), 1);
      lost_words_.back() = {words_, words_ + lost * words.size()};
      words_ += lost * words.size();
    } else if (rule_.survives_long_gap) {
      outcome = Outcome::kOutOfStep;
    } else {
      return Outcome::kBroken;
    }
  }
  const bool falls_back = number < due && expected_ != 0;
  // One alone has come late or again, and its place in the ring is taken. Two in a row tell of a new count.
  if (falls_back && std::exchange(last_behind_, number) != number - 1) return Outcome::kWritten;
  last_behind_.reset();
  expected_ = number;
  if (outcome == Outcome::kOutOfStep && rule_.drops_behind_long_gap) return outcome;
  if (rule_.numbers_from_0) ++expected_;

  has_begun_ |= expected_ != 0 || !rule_.drops_number_0;
  if (has_begun_) {
    position = VisitRing(ring, position, words.size(), [&](auto piece, std::size_t done) {
      std::copy_n(words.begin() + done, piece.size(), piece.begin());
    });
    words_ += words.size();
  }
  return falls_back ? Outcome::kOutOfStep : outcome;
}

}  // namespace qelora::drivers
