#pragma once

#include <map>
#include <numbers>

#include "dsp/arithmetic.h"
#include "dsp/power.h"
#include "dsp/statistics.h"
#include "dsp/window.h"
#include "generators/randshake/random_law.h"
#include "support/shaker/density_judge.h"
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
    if (!IsUnbroken(stand_.Read(channel, stand_.Now() - late_s, samples))) return spectrum;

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

/// Of `FlatProfile`, in g.
inline constexpr double kFullRms = 4.45;
inline constexpr STAGEINFO kLongAbruptStage{3000, 100, false};

/// The standard shaker's table alone, which is quicker to run, with another plant if wanted.
inline test::RigModule Table(const test::RigFilter& filter = {test::Resonance(500)}, double g_per_volt = 10) {
  test::RigModule module = test::StandardShaker();
  module.inputs = {
      test::Sum({test::Loop(0, g_per_volt * test::kShakerVoltsPerG, 0.002, filter), test::Noise(5e-5, 1)})};
  module.channels.resize(1);
  return module;
}

/// A test that the table controls. Change `setup` before `Start`.
struct TestRun {
  explicit TestRun(const RandomProfile& profile, const test::RigModule& module = Table(), double late_s = 0.7)
      : stand(module),
        spectra(stand, profile.lines, late_s),
        setup{.shaker = test::ShippedShaker(), .rows = {stand.Sensor(0, shaker::Role::kControl)}, .profile = profile} {}

  void Start() {
    start_s = stand.Now();
    law.emplace(stand.Context(), setup, spectra, [this](RandomProgress told) {
      recorded += told.second.has_value();
      progress = std::move(told);
    });
  }
  /// Returns the moment.
  double Until(const QString& journal_text, double seconds = 100) {
    EXPECT_TRUE(stand.RunUntil(
        *law, [&] { return stand.CountInJournal(journal_text) > 0; }, seconds))
        << journal_text.toStdString();
    return stand.Now();
  }
  double ReachLevel() {
    Start();
    return Until("Режим установлен");
  }
  /// As after a pause.
  double ReachLevelAgain() {
    const char* const reached = "Режим установлен";
    const int before = stand.CountInJournal(reached);
    EXPECT_TRUE(stand.RunUntil(
        *law, [&] { return stand.CountInJournal(reached) > before; }, 100));
    return stand.Now();
  }
  void For(double seconds) { stand.Run(*law, seconds); }
  std::string NextAlarm(double seconds) { return stand.RunUntilAlarm(*law, seconds).text.toStdString(); }

  std::vector<float> Last(double seconds, int input = 0) const {
    return stand.InputBetween(input, stand.Now() - seconds, stand.Now());
  }
  std::vector<double> Density(int input = 0) const { return test::WelchDensity(Last(20, input)); }
  double Rms(double seconds) const { return dsp::StandardDeviation(Last(seconds)); }
  double DriveRms(double seconds) const {
    return dsp::StandardDeviation(stand.OutputBetween(stand.Now() - seconds, stand.Now()));
  }
  /// The RMS of each second since then, by half seconds.
  std::vector<double> Seconds(double from_s) const {
    std::vector<double> levels;
    for (; from_s + 1 <= stand.Now(); from_s += 0.5) {
      levels.push_back(dsp::StandardDeviation(stand.InputBetween(0, from_s, from_s + 1)));
    }
    return levels;
  }
  double Loudest(double from_s) const { return std::ranges::max(Seconds(from_s)); }
  double Quietest(double from_s) const { return std::ranges::min(Seconds(from_s)); }

  test::ShakerStand stand;
  StandSpectra spectra;
  RandomSetup setup;
  std::optional<RandomLaw> law;
  RandomProgress progress;
  int recorded = 0;
  double start_s = 0;
};

/// The amplitude at that frequency.
inline double Selective(std::span<const float> samples, double hz) {
  std::complex<double> sum;
  for (double i = 0; const double sample : samples)
    sum += sample * std::polar(1.0, 2 * std::numbers::pi * hz * i++ / 25'000);
  return 2 * std::abs(sum) / static_cast<double>(samples.size());
}

}  // namespace qelora::randshake
