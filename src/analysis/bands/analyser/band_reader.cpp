#include "analysis/bands/analyser/band_reader.h"

#include <algorithm>
#include <array>
#include <limits>
#include <utility>

#include "frame/aligned_read.h"
#include "server/dataport/dataport.h"

namespace qelora::analysis {

using dataport::CDataportCtrl;

namespace {

/// When the block of each decade ends.
using Ends = std::array<double, DecadeBlocks::kCount>;

/// The blocks of a step that ends at `end_s`. A decade waits until it has come from all channels: those of another rate
/// than the first one's are later.
Ends EndsOf(const CDataportCtrl& port, const std::vector<int>& channels, double end_s) {
  Ends ends;
  for (int decade = 0; decade < DecadeBlocks::kCount; ++decade) {
    double delay_s = 0;
    for (const int channel : channels) {
      // Clocks that have drifted are apart by whole samples, which are longer in a decade than where the reader waited.
      const auto lag_s = [&](int of_decade) { return port.ClockLag(channel, channels[0], end_s, of_decade); };
      const double ahead_s = frame::ReadAheadTime(port, channel, channels[0], decade);
      delay_s = std::max(delay_s, ahead_s + lag_s(0) - lag_s(decade));
    }
    // The nearest sample could be a later one, which on a slow channel makes much of a difference.
    ends[decade] = delay_s > 0 ? end_s - delay_s - 0.5 / port.Frequency(channels[0]) : end_s;
  }
  return ends;
}

/// How many samples a decade of the channel has between two moments.
std::int64_t SamplesBetween(const CDataportCtrl& port, int channel, int decade, double start_s, double end_s) {
  const float rate_hz = port.Frequency(channel);
  const std::int64_t origin = dataport::SampleAtTime(port.OriginTime(channel), rate_hz);
  const auto count = [&](double time_s) {
    return (dataport::SampleAtTime(time_s, rate_hz) - origin) / server::kDecadeFactors[decade];
  };
  return count(end_s) - count(start_s);
}

constexpr float kUnknown = std::numeric_limits<float>::quiet_NaN();

/// Leaves of a block that ends at `end_s` only what is from after `start_s`. The server delivers zeros for what would
/// be from before time zero.
void ForgetBefore(double start_s, double end_s, double rate_hz, std::span<float> samples) {
  // A decade's block begins so much earlier than its time says, and may be read between its samples.
  constexpr double kEarly = 2 * server::kDecadeLagSamples;
  const double since_start = (end_s - start_s) * rate_hz;
  const auto known = static_cast<std::size_t>(std::clamp<double>(since_start - kEarly, 0, samples.size()));
  std::ranges::fill(samples.first(samples.size() - known), kUnknown);
}

/// Moves a block on by `count` samples, of which `readable` can be read. When that leaves a hole nothing is known in
/// front of these.
void MoveOn(std::span<float> block, std::int64_t count, std::int64_t readable) {
  if (count >= 0 && count <= readable) {
    std::shift_left(block.begin(), block.end(), count);
  } else {
    std::ranges::fill(block, kUnknown);
  }
}

/// Reads the blocks of a step, at the moments of those of `lead`, with NaN for what is from before `start_s`. The
/// result is negative when the server refused one.
int ReadDecades(CDataportCtrl& port, int channel, int lead, double start_s, const Ends& last_ends, const Ends& ends,
                DecadeBlocks& blocks) {
  for (int decade = 0; decade < DecadeBlocks::kCount; ++decade) {
    std::span<float> samples = blocks[decade];
    const auto readable =
        static_cast<std::int64_t>(frame::LongestAligned(port.Frequency(channel), port.Frequency(lead), decade));
    if (readable < 1 || ends[decade] < 0) {
      // The other channel is so much faster that its rings hold none of this decade, or nothing yet.
      std::ranges::fill(samples, kUnknown);
      continue;
    }
    if (std::ssize(samples) > readable) {
      // The ring of a channel with another rate may reach less far back than the block, which then keeps the rest.
      MoveOn(samples, SamplesBetween(port, lead, decade, last_ends[decade], ends[decade]), readable);
      samples = samples.last(readable);
    }
    const int result = frame::ReadAligned(port, channel, lead, decade, ends[decade], samples);
    if (result < 0) return result;
    const double rate_hz = port.Frequency(lead) / server::kDecadeFactors[decade];
    ForgetBefore(start_s, ends[decade], rate_hz, blocks[decade]);
  }
  return 0;
}

}  // namespace

BandReader::BandReader(frame::CThreadDataport& reader, CDataportCtrl& port) : reader_(reader), port_(port) {
  connect(&port, &CDataportCtrl::FileMode, this, &BandReader::SyncTime);
  connect(&port, &CDataportCtrl::StartFile, this, &BandReader::SyncTime);
}

void BandReader::Read(const std::vector<int>& channels, const BandBank& bank, Handler handler) {
  started_ = true;
  // The reader only keeps the time.
  const frame::ReadPlan plan{.channels = channels,
                             .step_s = kBandStepSeconds,
                             .length = 1,
                             .start = frame::StartRule::kPastSecond,
                             .other_rates = frame::OtherRates::kKeep,
                             .accept = frame::Accept::kAll};
  std::vector blocks(channels.size(), bank.NewBlocks());
  reader_.Start(plan, [this, blocks = std::move(blocks), handler = std::move(handler),
                       last_ends = Ends{}](frame::Block& block) mutable {
    if (!processing_) return;
    const Ends ends = EndsOf(port_, block.channels, block.end_s);
    const Ends earlier_ends = std::exchange(last_ends, {});
    int result = 0;
    for (std::size_t i = 0; i < blocks.size() && result >= 0; ++i) {
      result =
          ReadDecades(port_, block.channels[i], block.channels[0], block.scale_start_s, earlier_ends, ends, blocks[i]);
    }
    if (reader_.RepeatIfShifted()) return;
    block.is_overtaken = block.is_overtaken || result == dataport::ReadCode::kOverwritten;
    if (result < 0) return;
    last_ends = ends;
    handler({blocks, block.end_s, block.shape.step_s});
  });
}

void BandReader::SyncTime() {
  if (started_) reader_.SyncTime();
}

}  // namespace qelora::analysis
