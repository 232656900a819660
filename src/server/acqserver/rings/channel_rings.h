#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <limits>
#include <span>
#include <utility>

#include "dsp/convert.h"
#include "dsp/statistics.h"
#include "platform/named_mapping.h"
#include "server/acqserver/server_block.h"
#include "server/shared/sample_time.h"

namespace qelora::acqserver {

/// The writing side of one channel: its block of five rings and the cascade of filters between them.
///
/// Sample j of a decade is the filter applied from sample 10 j of the decade before, so five counts are the whole
/// state, and every position in the shared descriptor follows from them. Readers see nothing new until Commit.
class ChannelRings {
 public:
  /// The block's memory must be zero.
  ChannelRings(const platform::NamedMapping& mapping, int block);

  /// Moving to another list index takes two steps, since that place may still hold another channel's descriptor.
  void Detach();
  void Attach(ChanEntryS& entry, PhysChanS& descriptor);

  ChanEntryS& entry() const { return *entry_; }
  /// As clients see it.
  float RateHz() const { return entry_->Freq > 0 ? static_cast<float>(entry_->Freq) : kFallbackRateHz; }
  std::int64_t Count() const { return counts_[0]; }
  /// From which sample on they are the channel's. Those before it were passed over by `MoveTo`, and are NaN.
  std::int64_t First() const { return first_; }
  /// The channel time just after the newest sample.
  double Time() const { return TimeOfSample(descriptor_->StartCount + Count(), RateHz()); }
  /// The same by the server's clock, without the corrections by time codes.
  double UncorrectedTime() const { return TimeOfSample(descriptor_->StartCount - correction_ + Count(), RateHz()); }

  /// By how much time codes have set the channel apart from the server's clock.
  double Lead() const { return TimeOfSample(correction_, RateHz()); }
  /// Whether time codes have told its time, in this run or an earlier one.
  bool HasTimeCodes() const { return has_time_codes_; }

  /// The place in time of the first stored sample, and for an echo that of its output's frame 0, in samples.
  std::int64_t Origin() const { return descriptor_->StartCount; }
  std::int64_t OutputStart() const { return Origin() + descriptor_->StartWrittenCount; }

  /// How many samples of the channel lie between time zero and `time_s`.
  std::int64_t SampleAt(double time_s) const { return SampleAtTime(time_s, RateHz()); }

  /// Starts fetching what the next `Append` touches first. With many channels it has left the cache since the last one.
  void Prefetch() const;

  /// Appends any number of samples as `raw` * `gain` - `offset`.
  template <typename Raw>
  void Append(std::span<const Raw> raw, float gain = 1, float offset = 0);

  /// Appends a converter's counts by the entry's scale, and notes their peak. At another scale than before the first
  /// one is missing, so that no reader joins the two.
  template <typename Raw>
  void AppendCounts(std::span<const Raw> counts, float attenuation = 1) {
    if (counts.empty()) return;
    NotePeak(dsp::MinMax(counts).Peak() / entry_->MaxLevel);
    if (TakesNewScale() && !EndsInGap()) {
      constexpr float kMissing[] = {std::numeric_limits<float>::quiet_NaN()};
      Append<float>(kMissing);
      counts = counts.subspan(1);
    }
    Append(counts, entry_->Gain * attenuation, entry_->Offset);
  }

  /// Lowers the entry's level once for each block, and raises it to a peak, given as a fraction of full scale.
  void DecayLevel(double factor) { entry_->CurLevel = entry_->CurLevel * factor; }
  void NotePeak(double level) { entry_->CurLevel = std::max(entry_->CurLevel.Load(), level); }

  /// Shows readers what was appended.
  void Commit();

  /// Takes back what was appended since the last commit.
  void Retract() { EraseFrom(descriptor_->WrittenCount); }

  /// Decimates and commits what a publisher has handed over, if anything.
  void TakePublished();

  /// Forgets samples of another rate than the entry's, before readers learn of that.
  void ForgetOtherRate();

  /// After a break: the next sample is that of `time_s`, by `UncorrectedTime`. All that is missing before it is NaN, at
  /// least one sample, in each decade where the filter touches it. Samples of another rate are forgotten.
  void SkipTo(double time_s);
  /// After a break of an echo: forgets all samples, and begins at `time_s`.
  void BeginAnewAt(double time_s) { Count() > 0 ? Clear(time_s) : Forget(time_s); }
  /// The output of an echo that has begun anew has been running for so many samples.
  void JoinOutput(std::int64_t samples) { descriptor_->StartWrittenCount = -samples; }

  /// By a time code the next sample is that of `time_s`. A clock's drift moves the time of all samples, so that none is
  /// lost or repeated. Where more is missing they keep their time: the gap is NaN, and samples of a time that is there
  /// already are passed over behind one NaN.
  void CorrectTime(double time_s);

  /// Tells an echo's readers of a break: its origin goes back by one sample, and a silent one makes up for that, so
  /// that its time and its output's start stay as they are.
  void MoveOrigin();

  /// Goes on at sample number `count`. What lies before stays if it joins up, and is NaN otherwise.
  void MoveTo(std::int64_t count);

  /// Forgets all samples, and goes on at `time_s`.
  void Clear(double time_s = 0);

  /// Takes the block's room in the runtime folder, without which nobody may touch it. False when there is none.
  [[nodiscard]] bool Reserve();
  /// Makes a reserved block resident now, so that writing never waits for a page.
  void Touch() const { mapping_->Touch(OffsetBytes(), Block().size_bytes()); }
  /// Clears the block and gives its room back.
  void Release();

  /// Leaves decades 1 to 4 alone, which spares the processor at the highest rates.
  void SetDecimating(bool on) { decimating_ = on; }

 private:
  using Counts = std::array<std::int64_t, kDecades>;

  /// A longer block could overtake samples that the filter still needs.
  static constexpr std::size_t kLongestPiece = kRingSizes[0] / 2;

  std::size_t OffsetBytes() const { return RingOffsetInMapping(block_, 0) * sizeof(float); }
  std::span<float> Block() const;
  std::span<float> Ring(int decade) const;
  /// From the decade's write position to the end of its ring.
  std::span<float> Room(int decade) const;

  bool EndsInGap() const;
  bool TakesNewScale();
  void Forget(double time_s);
  /// How many of the next `count` samples belong to time that is there already.
  std::size_t PassOver(std::size_t count);
  void AnnounceWriteUpTo(std::int64_t count);
  void Cascade();
  /// Leaves so many samples of each decade for later.
  void Cascade(std::int64_t held_back);
  void DecimateFrom(int decade, std::int64_t held_back);
  void StartAt(std::int64_t count);
  void RewindTo(std::int64_t count);
  void EraseFrom(std::int64_t count);
  void SkipLostUpTo(std::int64_t count);
  /// Gives one value to the samples between two sets of counts, from decade `first_decade` up.
  void Fill(int first_decade, const Counts& from, const Counts& to, float value);
  /// Shows readers that the samples from the newest up to number `count` are missing.
  void SkipUpTo(std::int64_t count);
  void StorePositions();

  const platform::NamedMapping* mapping_;
  int block_;
  ChanEntryS* entry_ = nullptr;
  PhysChanS* descriptor_ = nullptr;
  PhysChanS detached_{};
  Counts counts_{};
  std::int64_t first_ = 0;
  std::int64_t correction_ = 0;  ///< How much later the module's source has its samples than the server, drift aside.
  std::int64_t surplus_ = 0;     ///< How many samples are still to be passed over.
  float counted_at_hz_ = 0;      ///< The rate of the samples.
  std::pair<float, float> scale_ = {};  ///< The gain and the offset of the last counts.
  bool has_time_codes_ = false;
  bool uncommitted_ = false;
  bool decimating_ = true;
  bool reserved_ = false;
};

template <typename Raw>
void ChannelRings::Append(std::span<const Raw> raw, float gain, float offset) {
  if (surplus_ > 0) raw = raw.subspan(PassOver(raw.size()));
  while (!raw.empty()) {
    const std::span<float> room = Room(0);
    const auto piece = raw.first(std::min({raw.size(), room.size(), kLongestPiece}));
    AnnounceWriteUpTo(Count() + std::ssize(piece));
    dsp::Convert(piece, room, gain, offset);
    counts_[0] += std::ssize(piece);
    Cascade();
    raw = raw.subspan(piece.size());
    uncommitted_ = true;
  }
}

}  // namespace qelora::acqserver
