#include "server/acqserver/rings/channel_rings.h"

#include <atomic>
#include <cmath>
#include <limits>

#include "dsp/decimator.h"
#include "server/acqserver/rings/decade_filter.h"
#include "server/shared/same_level.h"

namespace qelora::acqserver {
namespace {

constexpr std::int64_t kStep = 10;
constexpr float kMissing = std::numeric_limits<float>::quiet_NaN();

/// A sample of the next decade reaches so far beyond the one where it begins.
constexpr std::int64_t kReach = kDecadeFilterLength - 1;
/// The filter leaves this many samples of a decade pending. Readers' lag of kDecadeLagSamples rests on it.
constexpr std::int64_t kHeldBack = kDecadeFilterLength + kStep;

/// How many samples of the next decade begin before sample `count`.
constexpr std::int64_t StepsIn(std::int64_t count) {
  return count > 0 ? (count + kStep - 1) / kStep : 0;
}

}  // namespace

ChannelRings::ChannelRings(const platform::NamedMapping& mapping, int block) : mapping_(&mapping), block_(block) {
  detached_.RingSize = kRingSizes;
  for (int decade = 0; decade < kDecades; ++decade) detached_.RingOffset[decade] = RingOffsetInMapping(block, decade);
}

void ChannelRings::Detach() {
  if (descriptor_) detached_ = *descriptor_;
}

void ChannelRings::Attach(ChanEntryS& entry, PhysChanS& descriptor) {
  entry_ = &entry;
  if (descriptor_ != &descriptor) descriptor = detached_;
  descriptor_ = &descriptor;
}

void ChannelRings::Prefetch() const {
  constexpr std::int64_t kSamplesPerCacheLine = 16;
  constexpr std::int64_t kAhead[] = {256, 32};
  for (int decade = 0; decade < std::ssize(kAhead); ++decade) {
    const std::span<const float> ring = Ring(decade);
    const std::int64_t position = RingPosition(counts_[decade], kRingSizes[decade]);
    const std::int64_t end = std::min(position + kAhead[decade], std::ssize(ring));
    for (auto n = std::max<std::int64_t>(position - kHeldBack, 0); n < end; n += kSamplesPerCacheLine) {
      __builtin_prefetch(&ring[n]);
    }
  }
}

void ChannelRings::Commit() {
  if (!std::exchange(uncommitted_, false)) return;
  StorePositions();
  descriptor_->WrittenCount = Count();
}

void ChannelRings::TakePublished() {
  const std::int32_t added = descriptor_->AddedCount;
  if (added == 0) return;
  descriptor_->AddedFlag = 1;
  const std::int64_t first = descriptor_->WrittenCount;
  if (added > 0 && first >= 0 && entry_->Kind != ChannelKind::kPulse) {
    // The publisher marks in decade 0 what is missing there.
    if (Count() == 0) {
      StartAt(first);
      Fill(1, {}, counts_, kMissing);
    }
    if (first < Count()) {
      const Counts reached = counts_;
      RewindTo(first);
      Fill(1, counts_, reached, kMissing);
    }
    SkipLostUpTo(first + added - kRingSizes[0]);
    counts_[0] = first + added;
    Cascade();
    StorePositions();
  }
  descriptor_->WrittenCount = first + added;
  descriptor_->AddedCount.Add(-added);
  descriptor_->AddedFlag = 0;
}

void ChannelRings::ForgetOtherRate() {
  if (std::exchange(counted_at_hz_, RateHz()) != RateHz()) Forget(0);
}

void ChannelRings::SkipTo(double time_s) {
  ForgetOtherRate();
  surplus_ = 0;
  const std::int64_t count = SampleAt(time_s) + correction_ - descriptor_->StartCount;
  SkipUpTo(std::max(count, Count() + (EndsInGap() ? 0 : 1)));
  Commit();
}

bool ChannelRings::EndsInGap() const {
  return Count() == 0 || std::isnan(Ring(0)[RingPosition(Count() - 1, kRingSizes[0])]);
}

bool ChannelRings::TakesNewScale() {
  const auto [gain, offset] = std::exchange(scale_, {entry_->Gain, entry_->Offset});
  return !IsSameLevel(scale_.first, gain) || !IsSameLevel(scale_.second, offset);
}

void ChannelRings::SkipUpTo(std::int64_t count) {
  AnnounceWriteUpTo(count);
  if (decimating_) Cascade(kReach);  // Also the last samples that the gap does not touch.
  const Counts reached = counts_;
  StartAt(count);
  Fill(0, reached, counts_, kMissing);
  uncommitted_ = true;
}

void ChannelRings::CorrectTime(double time_s) {
  // More than a clock drifts from one code to the next.
  constexpr double kLargestDriftS = 0.001;
  has_time_codes_ = true;
  const std::int64_t reached = descriptor_->StartCount + Count();
  const std::int64_t missing = SampleAt(time_s) - reached;
  if (surplus_ == 0 && std::abs(static_cast<double>(missing)) <= std::max(kLargestDriftS * RateHz(), 1.0)) {
    // A code half a sample off must not move the channel to and fro.
    if (std::abs(time_s * RateHz() - static_cast<double>(reached)) >= 1) descriptor_->StartCount.Add(missing);
    return;
  }
  const bool is_passing_over = surplus_ > 0 && missing < 0;
  const std::int64_t added = std::max<std::int64_t>(missing, is_passing_over ? 0 : 1);
  surplus_ = added - missing;
  correction_ += added;
  if (added > 0) SkipUpTo(Count() + added);
}

std::size_t ChannelRings::PassOver(std::size_t count) {
  const std::int64_t passed = std::min<std::int64_t>(count, surplus_);
  surplus_ -= passed;
  correction_ -= passed;
  return passed;
}

void ChannelRings::MoveOrigin() {
  constexpr float kSilence[] = {0};
  descriptor_->StartCount.Add(-1);
  descriptor_->StartWrittenCount.Add(1);
  Append<float>(kSilence);
  Commit();
}

void ChannelRings::MoveTo(std::int64_t count) {
  if (count > Count() || count - std::min(count, kReach) < Count() - kRingSizes[0]) {
    Forget(0);
    SkipUpTo(count);
    first_ = count;
  } else {
    first_ = std::min(first_, count);
    descriptor_->WrittenCount = std::min(descriptor_->WrittenCount.Load(), count);
    std::atomic_thread_fence(std::memory_order_release);
    EraseFrom(count);
  }
  descriptor_->VirtWriteEnd = count;
  uncommitted_ = true;
  Commit();
}

void ChannelRings::Clear(double time_s) {
  decimating_ = true;
  Forget(time_s);
  std::atomic_thread_fence(std::memory_order_release);  // A reader that copies a zero must find the count gone.
  if (reserved_) {
    mapping_->Zero(OffsetBytes(), Block().size_bytes());
  } else {
    mapping_->Discard(OffsetBytes(), Block().size_bytes());
  }
}

void ChannelRings::Forget(double time_s) {
  counts_ = {};
  first_ = 0;
  correction_ = surplus_ = 0;
  has_time_codes_ = uncommitted_ = false;
  descriptor_->WrittenCount = 0;
  descriptor_->StartCount = SampleAt(time_s);
  descriptor_->StartWrittenCount = 0;
  descriptor_->VirtWriteEnd = 0;
  descriptor_->AddedCount = 0;
  StorePositions();
}

bool ChannelRings::Reserve() {
  if (!reserved_) reserved_ = mapping_->Reserve(OffsetBytes(), Block().size_bytes());
  return reserved_;
}

void ChannelRings::Release() {
  reserved_ = false;
  Clear();
}

std::span<float> ChannelRings::Block() const {
  return {mapping_->As<float>() + RingOffsetInMapping(block_, 0), kRingBlockSamples};
}

std::span<float> ChannelRings::Ring(int decade) const {
  return Block().subspan(kRingStartsInBlock[decade], kRingSizes[decade]);
}

std::span<float> ChannelRings::Room(int decade) const {
  return Ring(decade).subspan(RingPosition(counts_[decade], kRingSizes[decade]));
}

/// Readers of the oldest samples learn from this that they were overtaken, also before the commit. What a retracted
/// block overwrote stays lost, so the mark does not go back with it.
void ChannelRings::AnnounceWriteUpTo(std::int64_t count) {
  descriptor_->VirtWriteEnd = std::max(descriptor_->VirtWriteEnd.Load(), count);
  std::atomic_thread_fence(std::memory_order_release);
}

void ChannelRings::Cascade() {
  decimating_ ? Cascade(kHeldBack) : StartAt(Count());
}

void ChannelRings::Cascade(std::int64_t held_back) {
  for (int decade = 0; decade + 1 < kDecades; ++decade) DecimateFrom(decade, held_back);
}

void ChannelRings::DecimateFrom(int decade, std::int64_t held_back) {
  const std::span<const float> ring = Ring(decade);
  const std::int64_t due = StepsIn(counts_[decade] - held_back);
  std::int64_t& made = counts_[decade + 1];
  std::array<float, 2 * kDecadeFilterLength> seam;
  while (made < due) {
    std::span<const float> input = ring.subspan(RingPosition(made * kStep, kRingSizes[decade]));
    if (input.size() < kDecadeFilterLength) {
      const auto head = std::ranges::copy(input, seam.begin()).out;
      std::copy_n(ring.begin(), seam.end() - head, head);
      input = seam;
    }
    const std::span<float> room = Room(decade + 1);
    made += dsp::Decimate(input, kDecadeFilter, kStep, room.first(std::min<std::size_t>(room.size(), due - made)));
  }
}

void ChannelRings::StartAt(std::int64_t count) {
  counts_[0] = count;
  for (int decade = 1; decade < kDecades; ++decade) counts_[decade] = StepsIn(counts_[decade - 1]);
}

/// Keeps of each decade what was made of samples before `count` alone. The cascade makes the rest anew.
void ChannelRings::RewindTo(std::int64_t count) {
  counts_[0] = count;
  for (int decade = 1; decade < kDecades; ++decade) {
    counts_[decade] = std::min(counts_[decade], StepsIn(counts_[decade - 1] - kReach));
  }
}

/// Left in the rings, the later samples would be read as those of the lap before.
void ChannelRings::EraseFrom(std::int64_t count) {
  const Counts reached = counts_;
  RewindTo(count);
  Fill(0, counts_, reached, 0);
}

/// Samples before `count` have left decade 0. If the filter never saw them, the other decades read NaN there.
void ChannelRings::SkipLostUpTo(std::int64_t count) {
  if (count <= counts_[1] * kStep) return;
  const Counts reached = counts_;
  StartAt(count);
  Fill(1, reached, counts_, kMissing);
}

void ChannelRings::Fill(int first_decade, const Counts& from, const Counts& to, float value) {
  for (int decade = first_decade; decade < kDecades; ++decade) {
    const std::span<float> ring = Ring(decade);
    std::int64_t count = std::clamp<std::int64_t>(to[decade] - from[decade], 0, std::ssize(ring));
    const std::span<float> tail = ring.subspan(RingPosition(to[decade] - count, kRingSizes[decade]));
    const std::int64_t in_tail = std::min(count, std::ssize(tail));
    std::ranges::fill(tail.first(in_tail), value);
    std::ranges::fill(ring.first(count - in_tail), value);
  }
}

void ChannelRings::StorePositions() {
  for (int decade = 0; decade < kDecades; ++decade) {
    const std::int64_t count = counts_[decade];
    const std::int64_t filtered = decade + 1 < kDecades ? std::min(count, counts_[decade + 1] * kStep) : count;
    descriptor_->PointFile[decade] = RingPosition(count, kRingSizes[decade]);
    descriptor_->FilterPos[decade] = RingPosition(filtered, kRingSizes[decade]);
    descriptor_->PendingCount[decade] = static_cast<std::int32_t>(count - filtered);
  }
  descriptor_->OldPointFile = descriptor_->PointFile[0];
}

}  // namespace qelora::acqserver
