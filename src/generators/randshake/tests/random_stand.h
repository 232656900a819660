#pragma once

#include <map>

#include "dsp/arithmetic.h"
#include "dsp/power.h"
#include "dsp/statistics.h"
#include "dsp/window.h"
#include "generators/randshake/random_law.h"
#include "support/shaker/stand.h"

namespace qelora::randshake {

/// 20 to 2000 Hz at 0.01 g²/Hz.
inline RandomProfile FlatProfile(std::vector<STAGEINFO> stages, int lines = 2048) {
  return {.lines = lines, .points = {{20, 0.01}, {2000, 0.01}}, .stages = std::move(stages)};
}

/// The stand's spectra as narrowspec makes them: Hann, a block each 10 ms (0.1 s for long ones), a second's mean.
class StandSpectra final : public SpectrumSource {
 public:
  StandSpectra(test::ShakerStand& stand, int lines, double late_s)
      : stand_(stand), late_s_(late_s), window_(dsp::WindowKind::kHann, 2 * lines), fft_(2 * lines) {}

  std::shared_ptr<const Spectrum> Newest(shaker::ChannelId channel) override {
    using Seconds = std::chrono::duration<double>;
    const double late_s = late_s_ + later_s[channel];
    const auto completed = stand_.clock().Now() - std::chrono::round<std::chrono::milliseconds>(Seconds(late_s));
    std::shared_ptr<const Spectrum>& spectrum = spectra_[channel];
    if (is_stuck || (spectrum && completed - spectrum->completed < Seconds(0.5))) return spectrum;

    const double rate_hz = stand_.Rate(channel);
    const std::size_t length = fft_.Length();
    const int blocks = static_cast<double>(length) / rate_hz > 0.4 ? 10 : 100;
    const auto step = static_cast<std::size_t>(rate_hz / blocks);
    std::vector<float> samples(length + (blocks - 1) * step);
    if (stand_.Read(channel, stand_.Now() - late_s, samples) == shaker::ReadResult::kRefused) return spectrum;

    const double scale = 2 / (rate_hz * dsp::SumOfSquares(window_.Weights()) * blocks);
    std::vector<float> density(length / 2);
    std::vector<float> power(length / 2);
    for (int block = 0; block < blocks; ++block) {
      window_.Apply(std::span(samples).subspan(block * step, length), fft_.Samples());
      dsp::Power(fft_.Forward(), power);
      dsp::Accumulate(density, 1, power, static_cast<float>(scale));
    }
    return spectrum = std::make_shared<Spectrum>(Spectrum{std::move(density), completed});
  }

  /// The real analysers do not keep step.
  std::map<shaker::ChannelId, double> later_s;
  /// No new spectra come.
  bool is_stuck = false;

 private:
  test::ShakerStand& stand_;
  const double late_s_;
  const dsp::Window window_;
  dsp::RealFft fft_;
  std::map<shaker::ChannelId, std::shared_ptr<const Spectrum>> spectra_;
};

}  // namespace qelora::randshake
