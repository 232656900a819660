#include <algorithm>
#include <random>

#include "analysis/bands/band_bank.h"
#include "analysis/crossoctave/settings.h"
#include "analysis/octavespec/settings.h"
#include "support/running.h"
#include "support/speed_target.h"

namespace qelora::analysis {
namespace {

/// The share of a core that two channels take in the finest bands.
double CrossLoad(double rate_hz) {
  const BandBank bank = BandBank::Build(BandFraction::kTwentyFourth, rate_hz, BandUse::kCrossSpectrum).value();
  DecadeBlocks first = bank.NewBlocks(), second = bank.NewBlocks();
  std::mt19937 generator;
  std::normal_distribution<float> normal;
  for (int decade = 0; decade < DecadeBlocks::kCount; ++decade) {
    for (DecadeBlocks* blocks : {&first, &second}) {
      std::ranges::generate((*blocks)[decade], [&] { return normal(generator); });
    }
  }
  CrossBands powers(bank.Count());
  return bench::Seconds([&] { bank.Measure(first, second, powers); }) / kBandStepSeconds;
}

const bench::SpeedTarget kUsualRate("bands: cores for a 1/24-octave cross spectrum at 25 kHz", 1.0 / 50,
                                    [] { return CrossLoad(25'000); });
const bench::SpeedTarget kHighRate("bands: cores for a 1/24-octave cross spectrum at 500 kHz", 0.3,
                                   [] { return CrossLoad(500'000); });

const bench::SpeedTarget kOctaveLoad("octavespec: defaults, % of a core", 2, [] {
  return bench::Running<octavespec::Settings>("octavespec", 25'000, 1).Load();
});
const bench::SpeedTarget kCrossOctaveLoad("crossoctave: defaults, % of a core", 2, [] {
  return bench::Running<crossoctave::Settings>("crossoctave", 25'000, 1).Load();
});

}  // namespace
}  // namespace qelora::analysis
