#include <cmath>
#include <limits>
#include <utility>

#include "qxadc/start_moment.h"
#include "server/acqserver/devices/frame_reader.h"
#include "server/acqserver/devices/stream.h"
#include "server/acqserver/devices/time_code_tracker.h"

namespace qelora::acqserver {
namespace {

/// A time code that is further from the channels' time is not believed.
constexpr double kLargestCorrectionS = 100;

template <typename Sample>
class AdcStream : public Stream {
 public:
  AdcStream(const Module& module, FrameChannels channels, RingPlace start, const SharedState& state, bool follows_codes)
      : reader_(module.Samples<Sample>(), channels.size(), start.word),
        channels_(std::move(channels)),
        rate_hz_(static_cast<float>(module.info.adc_rate_hz)),
        state_(state),
        follows_codes_(follows_codes),
        first_(start.count) {}

  double Advance(const qxadc::DeviceInfoBlock& block) override {
    if (qxadc::WordsSinceStart(block) < first_) return 0;
    first_ = 0;
    // The newest frame and one sample more are left alone: the module may still be writing them.
    const std::size_t unread = reader_.Unread(block.adc_position);
    const std::size_t margin = reader_.FrameSamples() + 1;
    const std::size_t frames = unread > margin ? (unread - margin) / reader_.FrameSamples() : 0;
    if (frames == 0) return 0;

    ForEachChannel([](ChannelRings& channel, std::size_t) { channel.DecayLevel(kLiveLevelDecay); });
    Read(block, static_cast<std::int64_t>(frames));
    return static_cast<double>(frames) / reader_.RingFrames();
  }

  int NextWord() const override { return reader_.NextWord(); }
  std::optional<double> TimeCodeLead() const override { return lead_s_; }

 private:
  /// The driver has put zeros in the place of what the module has lost.
  void Read(const qxadc::DeviceInfoBlock& block, std::int64_t frames) {
    const auto frame_words = static_cast<std::int64_t>(reader_.FrameSamples() * sizeof(Sample) / sizeof(std::int16_t));
    const auto frame_of = [=](std::uint64_t word) { return static_cast<std::int64_t>(word) / frame_words; };
    std::int64_t next = frame_of(block.adc_words) -
                        static_cast<std::int64_t>(reader_.Unread(block.adc_position) / reader_.FrameSamples());
    const std::int64_t end = next + frames;
    const auto read_to = [&](std::int64_t frame, bool is_missing) {
      frame = std::clamp(frame, next, end);
      reader_.Read(frame - std::exchange(next, frame), [&](std::span<const Sample> piece) { Take(piece, is_missing); });
    };
    for (const qxadc::LostWords& lost : block.adc_lost) {
      read_to(frame_of(lost.begin), false);
      read_to(frame_of(lost.end + frame_words - 1), true);
    }
    read_to(end, false);
  }

  template <typename Action>
  void ForEachChannel(Action action) {
    for (std::size_t position = 0; position < channels_.size(); ++position) {
      if (channels_[position]) action(*channels_[position], position);
    }
  }

  void Take(std::span<const Sample> piece, bool is_missing) {
    std::array<Sample, kFramesPerPiece> counts;
    static constexpr auto kMissing = [] {
      std::array<float, kFramesPerPiece> missing;
      missing.fill(std::numeric_limits<float>::quiet_NaN());
      return missing;
    }();
    ForEachChannel([&](ChannelRings& channel, std::size_t position) {
      channel.Prefetch();
      if (is_missing) return channel.Append(std::span(kMissing).first(piece.size() / channels_.size()));
      const std::size_t count = dsp::Deinterleave(piece, position, channels_.size(), counts);
      channel.AppendCounts(std::span<const Sample>(counts).first(count));
    });
    frames_taken_ += piece.size() / channels_.size();
    if constexpr (std::is_same_v<Sample, std::int32_t>) {
      if (const auto mark = time_codes_.Feed(piece)) CorrectTime(*mark);
    }
  }

  void CorrectTime(const TimeMark& mark) {
    const auto listed = std::ranges::find_if(channels_, [](const ChannelRings* rings) { return rings != nullptr; });
    if (listed == channels_.end()) return;
    const std::int64_t age_frames = frames_taken_ - mark.word / std::ssize(channels_);
    const double time_s = mark.time_s - state_.info().start_time.InSeconds() + TimeOfSample(age_frames, rate_hz_);
    if (!(std::abs(time_s - (*listed)->Time()) <= kLargestCorrectionS)) return;
    if (follows_codes_ && state_.ledger().has_outside_time != 0) {
      ForEachChannel([&](ChannelRings& channel, std::size_t) { channel.CorrectTime(time_s); });
    }
    lead_s_ = time_s - (*listed)->Time();
  }

  FrameReader<Sample> reader_;
  FrameChannels channels_;
  float rate_hz_;
  const SharedState& state_;
  bool follows_codes_;
  std::int64_t first_;  ///< So many words since its start the ADC has to reach first.
  std::int64_t frames_taken_ = 0;
  TimeCodeTracker time_codes_;
  std::optional<double> lead_s_;
};

}  // namespace

std::unique_ptr<Stream> MakeAdcStream(const Module& module, FrameChannels channels, RingPlace start,
                                      const SharedState& state, bool follows_codes) {
  if (module.info.adc_bits > 16) {
    return std::make_unique<AdcStream<std::int32_t>>(module, std::move(channels), start, state, follows_codes);
  }
  return std::make_unique<AdcStream<std::int16_t>>(module, std::move(channels), start, state, follows_codes);
}

}  // namespace qelora::acqserver
