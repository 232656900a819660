#include "gateways/opcgate/reader.h"

#include <algorithm>

namespace qelora::opcgate {
namespace {

using namespace std::chrono_literals;
using formats::ModbusStatus;
using formats::ModbusTransfer;

constexpr int kMostAttempts = 4;
constexpr auto kPauseAfterRequest = 20ms;
constexpr auto kTimeToAnswer = 500ms;
/// For a slave that has become silent, so that no requests pile up where it is only slow.
constexpr auto kTimeToReturn = 2500ms;
/// In which three requests have failed.
constexpr auto kLongSilence = 3 * kTimeToAnswer;

constexpr auto kLatestReply = 10s;
/// So many do not come without a pause. Something else is on the line.
constexpr int kMostReplies = 32;
constexpr auto kLatestCopy = 1s;
/// How long a line counts as one with late replies after the last of them.
constexpr auto kDistrust = 60s;
/// The same for copies. The first one is the hardest to recognise.
constexpr auto kDistrustOfCopies = 10min;
constexpr auto kPauseAfterCheck = 60s;

/// More than any other request has, and each with other bytes in its reply.
constexpr int kLeastRegisters = 4;
/// So many in a row show that the slave is silent about registers that it lacks.
constexpr int kIgnoredReads = 3;
/// The same for one register, where it has sent some that follow.
constexpr int kIgnoredReadsOfOne = 2;
constexpr auto kPauseAfterIgnoredReads = 1h;

}  // namespace

void Reader::Read(ModbusTransfer& transfer) {
  const ModbusTransfer request = transfer;
  for (int i = 0; i < kMostAttempts; ++i) {
    transfer = request;
    HearsMore(0ms);
    const Time now = clock_.Now();
    const bool has_copies = now < copies_until_;
    if ((unanswered_since_ || has_copies) && now >= next_longer_read_) {
      ReadLonger(transfer);
      if (transfer.status != ModbusStatus::kPending) return;
    }
    if (has_copies) HearOut();

    const Time asked = clock_.Now();
    Exchange(transfer);
    if (!transfer.IsAnswered()) return;
    const Duration reply_time = clock_.Now() - asked;
    if (unanswered_since_) {
      // A slave that has returned may answer a longer read, which takes less time than to hear out.
      if (i == 0 && now >= next_longer_read_ && now - *unanswered_since_ > kLongSilence) continue;
      // This may have been for an earlier request, and its own may be lost.
      if (!HearOut() || has_copies) StopIgnoredReads();
      unanswered_since_.reset();
      continue;
    }
    if (has_copies) return StopIgnoredReads();
    // What comes sooner than the slave answers may be a copy of its last reply.
    const bool is_checked = transfer.status == ModbusStatus::kGood &&
                            (reply_time < quickest_reply_ * 9 / 10 || clock_.Now() >= next_check_);
    if (!HearsMore(is_checked ? std::max<Duration>(kTimeToAnswer, 2 * quickest_reply_) : kPauseAfterRequest)) {
      if (is_checked) {
        quickest_reply_ = reply_time;
        next_check_ = clock_.Now() + kPauseAfterCheck;
      }
      return;
    }
    HearOut();
  }
  transfer.status = ModbusStatus::kNoReply;
}

void Reader::ReadLonger(ModbusTransfer& transfer) {
  ModbusTransfer longer = transfer;
  longer.is_check = true;
  longer.register_count = FreeLength();
  if (ReadsBits(longer.function)) longer.register_count = 8 * longer.register_count + 1;
  const bool is_silent = unanswered_since_.has_value();
  Exchange(longer);
  int& reads_left = longer_reads_[{transfer.function, transfer.start_register}];
  if (!longer.IsAnswered()) {
    const bool may_be_late = ++ignored_longer_reads_ < kIgnoredReads && is_silent;
    if (reads_left > 0 || may_be_late) transfer.status = longer.status;
    reads_left = std::max(reads_left - 1, 0);
    transfer.follows_others = longer.follows_others;
    return;
  }
  // A refusal has no length, and may be an earlier one's.
  if (longer.IsException() && ignored_longer_reads_ > 0) HearOut();
  unanswered_since_.reset();
  ignored_longer_reads_ = 0;
  HearsMore(kPauseAfterRequest);
  if (longer.IsException()) return;
  reads_left = kIgnoredReadsOfOne;
  longer.register_count = transfer.register_count;
  longer.data_length = ReadsBits(transfer.function) ? (transfer.register_count + 7) / 8 : 2 * transfer.register_count;
  transfer = longer;
}

void Reader::StopIgnoredReads() {
  if (ignored_longer_reads_ < kIgnoredReads) return;
  ignored_longer_reads_ = 0;
  next_longer_read_ = clock_.Now() + kPauseAfterIgnoredReads;
}

int Reader::FreeLength() {
  const Time now = clock_.Now();
  const Time latest_use = std::min(now - kTimeToAnswer - Lateness() - kLatestCopy, unanswered_since_.value_or(now));
  auto use = std::ranges::find_if(length_uses_, [&](Time each) { return each < latest_use; });
  if (use == length_uses_.end()) use = std::ranges::min_element(length_uses_);
  *use = now;
  return kLeastRegisters + static_cast<int>(use - length_uses_.begin());
}

void Reader::Exchange(ModbusTransfer& transfer) {
  const Time asked = clock_.Now();
  const bool is_silent = asked - unanswered_since_.value_or(asked) > kLongSilence;
  line_.Exchange(transfer, std::max<Duration>(is_silent ? kTimeToReturn : kTimeToAnswer, Lateness()));
  // What comes in place of an answer may also be a strange one.
  if (transfer.follows_others && (transfer.IsAnswered() || clock_.Now() < copies_until_)) NoteUnaskedReply();
  // That is for a longer read before, or else a damaged one.
  if (transfer.status == ModbusStatus::kTooLong && unanswered_since_) NoteLateReply(*unanswered_since_);
  if (!transfer.IsAnswered()) {
    transfer.status = ModbusStatus::kNoReply;
    if (!unanswered_since_) unanswered_since_ = asked;
  } else if (clock_.Now() - asked > kTimeToAnswer) {
    NoteLateReply(asked);
  }
}

bool Reader::HearsMore(Duration patience) {
  const bool hears_more = line_.HearsMore(patience);
  if (hears_more) NoteUnaskedReply();
  return hears_more;
}

bool Reader::HearOut() {
  const auto longest_wait = [&]() -> Duration {
    const Time now = clock_.Now();
    const Duration copy = now < copies_until_ ? kLatestCopy : 0s;
    if (!unanswered_since_) return copy;
    const Duration silence = now - *unanswered_since_;
    return silence > kLongSilence ? kLatestReply : std::max({silence * 3 / 2, Lateness(), copy});
  };
  int replies = 0;
  while (replies < kMostReplies && HearsMore(longest_wait())) ++replies;
  return replies > 0;
}

Reader::Duration Reader::Lateness() const {
  return clock_.Now() < late_until_ ? std::min<Duration>(latest_reply_ * 3 / 2, kLatestReply) : Duration();
}

void Reader::NoteUnaskedReply() {
  const Time now = clock_.Now();
  if (!unanswered_since_ || now < copies_until_) copies_until_ = now + kDistrustOfCopies;
  if (unanswered_since_) NoteLateReply(*unanswered_since_);
}

void Reader::NoteLateReply(Time asked) {
  const Time now = clock_.Now();
  // On a line that is always slow, one that was much later is forgotten by and by.
  latest_reply_ = std::max(now - asked, now < late_until_ ? latest_reply_ * 9 / 10 : Duration());
  late_until_ = now + kDistrust;
}

}  // namespace qelora::opcgate
