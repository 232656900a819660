#include "qxadc/device_type.h"
#include "server/acqserver/devices/echo_resampler.h"
#include "server/acqserver/devices/frame_reader.h"
#include "server/acqserver/devices/stream.h"

namespace qelora::acqserver {
namespace {

template <typename Sample>
class DacEcho : public Stream {
 public:
  DacEcho(const Module& module, const FrameChannels& channels, int start_word)
      : reader_(module.Samples<Sample>(), channels.size(), start_word,
                qxadc::DacLatencyFrames(module.type, module.info.adc_rate_hz, module.info.dac_rate_hz)),
        silence_(qxadc::DacSilence(module.type, module.info.dac_sample_words)) {
    std::ranges::fill(module.Samples<Sample>(), silence_);
    for (std::size_t position = 0; position < channels.size(); ++position) {
      ChannelRings* rings = channels[position];
      if (rings) outputs_.push_back({rings, position, {rings->entry().RateFactor, rings->entry().RateRatio}});
    }
  }

  double Advance(const qxadc::DeviceInfoBlock& block) override {
    const std::size_t frames = reader_.Unread(block.dac_position) / reader_.FrameSamples();
    if (frames == 0) return 0;
    const std::size_t samples = frames * reader_.FrameSamples();

    // Writers may be half a ring ahead, so older frames are no longer what was played. They only count for the time.
    if (frames > reader_.RingFrames() / 2) reader_.Overwrite(samples, silence_);
    FrameReader<Sample> played = reader_;
    for (Output& output : outputs_) output.rings->DecayLevel(kLiveLevelDecay);
    reader_.Read(frames, [&](std::span<const Sample> piece) {
      for (Output& output : outputs_) Echo(piece, block, output);
    });
    played.Overwrite(samples, silence_);
    return static_cast<double>(frames) / reader_.RingFrames();
  }

  int NextWord() const override { return reader_.NextWord(); }

  void Silence(int output) override {
    for (const Output& echoed : outputs_) {
      if (echoed.rings->entry().SubChannel == output) reader_.OverwriteLap(echoed.position, silence_);
    }
  }

 private:
  struct Output {
    ChannelRings* rings;
    std::size_t position;  ///< In a frame.
    EchoResampler resampler;
  };

  void Echo(std::span<const Sample> piece, const qxadc::DeviceInfoBlock& block, Output& output) const {
    std::array<float, kFramesPerPiece> counts;
    std::size_t count = 0;
    for (std::size_t index = output.position; index < piece.size(); index += reader_.FrameSamples()) {
      // Offset binary differs from two's complement by the bit that its silence has set.
      counts[count++] = static_cast<float>(piece[index] ^ silence_);
    }
    output.resampler.Push(std::span(counts).first(count));

    const auto attenuation = static_cast<float>(block.attenuation[output.rings->entry().SubChannel]);
    std::array<float, kFramesPerPiece> room;
    for (auto echo = output.resampler.Pull(room); !echo.empty(); echo = output.resampler.Pull(room)) {
      output.rings->AppendCounts(echo, attenuation);
    }
  }

  FrameReader<Sample> reader_;
  Sample silence_;
  std::vector<Output> outputs_;
};

}  // namespace

std::unique_ptr<Stream> MakeDacEcho(const Module& module, const FrameChannels& channels, int start_word) {
  if (module.info.dac_sample_words == 1) return std::make_unique<DacEcho<std::int16_t>>(module, channels, start_word);
  return std::make_unique<DacEcho<std::int32_t>>(module, channels, start_word);
}

}  // namespace qelora::acqserver
