#include "generators/randshake/coherence.h"

#include <algorithm>
#include <cmath>
#include <complex>
#include <vector>

#include "dsp/fft.h"
#include "dsp/window.h"

namespace qelora::randshake {
namespace {

/// The coherence of many short blocks tells the least answer.
constexpr double kBlockS = 0.1;
/// In such steps to either side it is searched for.
constexpr double kShiftS = 0.02;
constexpr int kMostShifts = 15;
/// Half of each Hann block is in the next one, and a bin's neighbours hold much of what it does. So there are so many
/// times fewer values than it seems.
constexpr double kBlockOverlap = 1.06;
constexpr double kBinOverlap = 1.94;
/// In standard deviations of the coherence that two noises have by chance: what an answer should reach, and what it
/// then never falls below.
constexpr double kClearlyDue = 8;
constexpr double kLeastHeard = 4;

using Bins = std::vector<std::complex<float>>;

/// In those deviations, from what two noises have by chance.
struct Coherence {
  double heard = 0;
  double due = 0;
};

}  // namespace

bool LacksAnswer(std::span<const float> drive, std::span<const float> heard, double low_hz, double high_hz,
                 double least_gain) {
  const auto rate_hz = static_cast<double>(drive.size());
  const auto length = static_cast<std::size_t>(kBlockS * rate_hz);
  const auto shift = static_cast<std::size_t>(kShiftS * rate_hz);
  const auto first = static_cast<std::size_t>(low_hz * kBlockS);
  const std::size_t count = std::min(static_cast<std::size_t>(high_hz * kBlockS) + 2, length / 2) - first;
  const dsp::Window window(dsp::WindowKind::kHann, length);
  dsp::RealFft fft(length);
  const auto transform = [&](std::span<const float> samples) {
    std::vector<Bins> spectra;
    for (std::size_t start = 0; start + length <= samples.size(); start += length / 2) {
      window.Apply(samples.subspan(start, length), fft.Samples());
      const auto bins = fft.Forward().subspan(first, count);
      spectra.emplace_back(bins.begin(), bins.end());
    }
    return spectra;
  };

  const auto compare = [&](std::span<const float> cause, std::span<const float> effect) {
    const std::vector<Bins> driven = transform(cause);
    const std::vector<Bins> answer = transform(effect);
    double coherence = 0;
    double least = 0;
    for (std::size_t bin = 0; bin < count; ++bin) {
      std::complex<double> cross;
      double drive_power = 0;
      double heard_power = 0;
      for (std::size_t block = 0; block < driven.size(); ++block) {
        cross += std::conj(driven[block][bin]) * answer[block][bin];
        drive_power += std::norm(driven[block][bin]);
        heard_power += std::norm(answer[block][bin]);
      }
      if (!(drive_power > 0 && heard_power > 0)) continue;
      coherence += std::norm(cross) / (drive_power * heard_power);
      least += std::min(least_gain * least_gain * drive_power / heard_power, 1.0);
    }
    const double chance = kBlockOverlap / static_cast<double>(driven.size());
    const double deviation = chance * std::sqrt(kBinOverlap / static_cast<double>(count));
    return Coherence{(coherence / static_cast<double>(count) - chance) / deviation,
                     least / static_cast<double>(count) / deviation};
  };

  if (!(compare(drive, heard).due > kClearlyDue)) return false;
  for (int step = 0; step <= kMostShifts; ++step) {
    const std::size_t common = drive.size() - step * shift;
    if (compare(drive.first(common), heard.last(common)).heard >= kLeastHeard ||
        compare(drive.last(common), heard.first(common)).heard >= kLeastHeard) {
      return false;
    }
  }
  return true;
}

}  // namespace qelora::randshake
