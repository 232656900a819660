#include "analysis/bands/analyser/band_reader.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <utility>

#include "dsp/statistics.h"
#include "frame/aligned_read.h"
#include "server/dataport/dataport.h"

namespace qelora::analysis {

using dataport::CDataportCtrl;

namespace {

/// How long before the end of a step its blocks must end, so that every decade of a channel with another rate than the
/// first one's is there.
double DelayOf(const CDataportCtrl& port, const std::vector<int>& channels) {
  double delay_s = 0;
  for (const int channel : channels) {
    for (int decade = 0; decade < DecadeBlocks::kCount; ++decade) {
      delay_s = std::max(delay_s, frame::ReadAheadTime(port, channel, channels[0], decade));
    }
  }
  return delay_s;
}

/// Two successive steps, by the times at which their blocks end.
struct Step {
  double last_end_s = 0;
  double end_s = 0;

  /// How many samples of a decade the newer one adds.
  std::int64_t NewSamples(const CDataportCtrl& port, int channel, int decade) const {
    const float rate_hz = port.Frequency(channel);
    const std::int64_t origin = dataport::SampleAtTime(port.OriginTime(channel), rate_hz);
    const auto count = [&](double time_s) {
      return (dataport::SampleAtTime(time_s, rate_hz) - origin) / server::kDecadeFactors[decade];
    };
    return count(end_s) - count(last_end_s);
  }
};

constexpr float kUnknown = std::numeric_limits<float>::quiet_NaN();

/// Moves a block on by `count` samples, of which `readable` can be read. After a gap nothing is known in front of
/// these.
void MoveOn(std::span<float> block, std::int64_t count, std::int64_t readable) {
  if (count >= 0 && count <= readable) {
    std::shift_left(block.begin(), block.end(), count);
  } else {
    std::ranges::fill(block, kUnknown);
  }
}

/// A published channel does not tell when it began, and before that its rings hold zeros. It counts as having begun
/// with its first sample that is not 0; silence after that is part of the signal.
class Onset {
 public:
  Onset() { silence_.fill(std::numeric_limits<std::int64_t>::max()); }

  /// Forgets what is from before it, in a block of this decade that has moved on by `count` samples.
  void ForgetSilence(int decade, std::int64_t count, std::span<float> samples) {
    std::int64_t& silence = silence_[decade];
    const std::int64_t length = std::ssize(samples);
    const bool has_begun = silence < length && count >= 0 && count <= length;
    silence = has_begun ? std::max<std::int64_t>(silence - count, 0) : length;
    const std::span<float> before = samples.first(silence);
    silence = std::ranges::find_if(before, [](float sample) { return sample != 0; }) - before.begin();
    std::ranges::fill(before.first(silence), kUnknown);
  }

 private:
  /// How many samples at the start of each decade's block are from before the onset: all until there is one.
  std::array<std::int64_t, DecadeBlocks::kCount> silence_;
};

/// Reads the blocks of a step, at the moments of those of `lead`. The result is negative when the server refused one.
/// What the rings don't hold is unknown, as are skipped samples, and the silence before a published channel's onset.
int ReadDecades(CDataportCtrl& port, int channel, int lead, const Step& step, Onset& onset, DecadeBlocks& blocks) {
  const bool is_published = server::IsPublished(port.Kind(channel).value_or(server::ChannelKind::kAdc));
  for (int decade = 0; decade < DecadeBlocks::kCount; ++decade) {
    std::span<float> samples = blocks[decade];
    const std::int64_t added = step.NewSamples(port, lead, decade);
    const auto readable =
        static_cast<std::int64_t>(frame::LongestAligned(port.Frequency(channel), port.Frequency(lead), decade));
    if (std::ssize(samples) > readable) {
      // The ring of a channel with another rate may reach less far back than the block, which then keeps the rest.
      MoveOn(samples, added, readable);
      samples = samples.last(readable);
    }
    const int result = frame::ReadAligned(port, channel, lead, decade, step.end_s, samples);
    if (result < 0) return result;
    if (is_published) onset.ForgetSilence(decade, added, samples);
  }
  return 0;
}

/// Forgets what is from before `since_s`: from before the channel's first sample, or from when the channels' samples
/// were of other moments than each other's.
void ForgetBefore(double since_s, double end_s, double rate_hz, DecadeBlocks& blocks) {
  for (int decade = 0; decade < DecadeBlocks::kCount; ++decade) {
    const std::span<float> samples = blocks[decade];
    // A decade's block begins so much earlier than its time says, and may be read between its samples.
    const int early = decade > 0 ? 2 * server::kDecadeLagSamples : 0;
    const double wanted = (end_s - since_s) * rate_hz / server::kDecadeFactors[decade] - early;
    const auto kept = static_cast<std::size_t>(std::clamp<double>(wanted, 0, samples.size()));
    std::ranges::fill(samples.first(samples.size() - kept), kUnknown);
  }
}

/// Puts the mean of a decade, which no band hears, in the place of its unknown samples. The slow decades reach so far
/// back that passing over their blocks would end the analysis for minutes.
void LevelUnknown(DecadeBlocks& blocks) {
  for (int decade = 0; decade < DecadeBlocks::kCount; ++decade) {
    const std::span<float> samples = blocks[decade];
    if (!dsp::HasNan(samples)) continue;
    double sum = 0;
    int count = 0;
    for (const float sample : samples) {
      if (std::isnan(sample)) continue;
      sum += sample;
      ++count;
    }
    const auto mean = static_cast<float>(count > 0 ? sum / count : 0);
    for (float& sample : samples) {
      if (std::isnan(sample)) sample = mean;
    }
  }
}

}  // namespace

BandReader::BandReader(frame::CThreadDataport& reader, CDataportCtrl& port) : reader_(reader), port_(port) {
  connect(&port, &CDataportCtrl::FileMode, this, &BandReader::SyncTime);
  connect(&port, &CDataportCtrl::StartFile, this, &BandReader::SyncTime);
  connect(&port, &CDataportCtrl::Modify, this, [this](int reason) {
    if (reason == dataport::ModifyReason::kListRebuilt) SyncTime();
  });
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
  std::vector<Onset> onsets(channels.size());
  reader_.Start(plan, [this, blocks = std::move(blocks), onsets = std::move(onsets), handler = std::move(handler),
                       last_end_s = 0.0](frame::Block& block) mutable {
    if (!processing_) return;
    const double end_s = block.end_s - DelayOf(port_, block.channels);
    const Step step{std::exchange(last_end_s, 0), end_s};
    for (std::size_t i = 0; i < blocks.size(); ++i) {
      const int result = ReadDecades(port_, block.channels[i], block.channels[0], step, onsets[i], blocks[i]);
      block.is_overtaken = block.is_overtaken || result == dataport::ReadCode::kOverwritten;
      if (result < 0) return;
      ForgetBefore(port_.OriginTime(block.channels[i]), end_s, block.shape.rate_hz, blocks[i]);
      LevelUnknown(blocks[i]);
    }
    last_end_s = end_s;
    handler(blocks);
  });
}

void BandReader::SyncTime() {
  if (started_) reader_.SyncTime();
}

}  // namespace qelora::analysis
