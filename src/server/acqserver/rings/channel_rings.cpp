#include "server/acqserver/rings/channel_rings.h"

#include <atomic>
#include <cmath>
#include <limits>

#include "dsp/decimator.h"
#include "server/acqserver/rings/decade_filter.h"

namespace qelora::acqserver {
namespace {

constexpr std::int64_t kStep = 10;
constexpr float kSkipped = std::numeric_limits<float>::quiet_NaN();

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

std::int64_t ChannelRings::SampleAt(double time_s) const {
  constexpr double kBeyondAnyRecord = 0x1p56;
  return std::llround(std::min(time_s * RateHz(), kBeyondAnyRecord));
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
    if (Count() == 0) StartAt(first);
    if (first < Count()) {
      const Counts reached = counts_;
      RewindTo(first);
      Fill(1, counts_, reached, kSkipped);  // The publisher has done the same in decade 0.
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

void ChannelRings::SetTime(double time_s) {
  descriptor_->StartCount = SampleAt(time_s) - Count();
  descriptor_->StartWrittenCount = 0;
}

void ChannelRings::MoveOrigin() {
  constexpr float kSilence[] = {0};
  ShiftTime(-1);
  descriptor_->StartWrittenCount.Add(1);
  Append<float>(kSilence);
  Commit();
}

void ChannelRings::MoveTo(std::int64_t count) {
  if (count > Count() || count < Count() - kRingSizes[0]) {
    Clear();
    StartAt(count);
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
  counts_ = {};
  first_ = 0;
  uncommitted_ = false;
  decimating_ = true;
  descriptor_->WrittenCount = 0;
  SetTime(time_s);
  descriptor_->VirtWriteEnd = 0;
  descriptor_->AddedCount = 0;
  StorePositions();
  std::atomic_thread_fence(std::memory_order_release);  // A reader that copies a zero must find the count gone.
  if (reserved_) {
    mapping_->Zero(OffsetBytes(), Block().size_bytes());
  } else {
    mapping_->Discard(OffsetBytes(), Block().size_bytes());
  }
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
  if (!decimating_) return StartAt(Count());
  for (int decade = 0; decade + 1 < kDecades; ++decade) DecimateFrom(decade);
}

void ChannelRings::DecimateFrom(int decade) {
  const std::span<const float> ring = Ring(decade);
  const std::int64_t due = StepsIn(counts_[decade] - kHeldBack);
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

void ChannelRings::RewindTo(std::int64_t count) {
  counts_[0] = count;
  for (int decade = 1; decade < kDecades; ++decade) {
    counts_[decade] = std::min(counts_[decade], StepsIn(counts_[decade - 1]));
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
  Fill(1, reached, counts_, kSkipped);
}

void ChannelRings::Fill(int first_decade, const Counts& from, const Counts& to, float value) {
  for (int decade = first_decade; decade < kDecades; ++decade) {
    const std::int32_t size = kRingSizes[decade];
    for (std::int64_t n = std::max(from[decade], to[decade] - size); n < to[decade]; ++n) {
      Ring(decade)[RingPosition(n, size)] = value;
    }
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
