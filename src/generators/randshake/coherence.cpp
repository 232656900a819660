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
constexpr int kMostShifts = 2;
/// Half of each Hann block is in the next one, and a bin's neighbours hold much of what it does. So there are so many
/// times fewer values than it seems.
constexpr double kBlockOverlap = 1.06;
constexpr double kBinOverlap = 1.94;
/// In standard deviations of the coherence that two noises have by chance: what an answer should reach, and what it
/// then never falls below.
constexpr double kClearlyDue = 8;
constexpr double kLeastHeard = 4;

using Bins = std::vector<std::complex<float>>;

}  // namespace

bool LacksAnswer(std::span<const float> drive, std::span<const float> heard, double low_hz, double high_hz,
                 double least_gain) {
  const auto rate_hz = static_cast<double>(drive.size());
  const auto length = static_cast<std::size_t>(kBlockS * rate_hz);
  const auto shift = static_cast<std::size_t>(kShiftS * rate_hz);
  const std::size_t blocks = (drive.size() - 2 * kMostShifts * shift - length) / (length / 2) + 1;
  const auto first = static_cast<std::size_t>(low_hz * kBlockS);
  const std::size_t count = std::min(static_cast<std::size_t>(high_hz * kBlockS) + 2, length / 2) - first;
  const dsp::Window window(dsp::WindowKind::kHann, length);
  dsp::RealFft fft(length);
  const auto transform = [&](std::span<const float> samples) {
    std::vector<Bins> spectra;
    for (std::size_t block = 0; block < blocks; ++block) {
      window.Apply(samples.subspan(block * (length / 2), length), fft.Samples());
      const auto bins = fft.Forward().subspan(first, count);
      spectra.emplace_back(bins.begin(), bins.end());
    }
    return spectra;
  };

  const std::vector<Bins> driven = transform(drive.subspan(kMostShifts * shift));
  double due = 0;
  double most_heard = 0;
  for (int step = 0; step <= 2 * kMostShifts; ++step) {
    const std::vector<Bins> answer = transform(heard.subspan(step * shift));
    double coherence = 0;
    double least = 0;
    for (std::size_t bin = 0; bin < count; ++bin) {
      std::complex<double> cross;
      double drive_power = 0;
      double heard_power = 0;
      for (std::size_t block = 0; block < blocks; ++block) {
        cross += std::conj(driven[block][bin]) * answer[block][bin];
        drive_power += std::norm(driven[block][bin]);
        heard_power += std::norm(answer[block][bin]);
      }
      if (!(drive_power > 0 && heard_power > 0)) continue;
      coherence += std::norm(cross) / (drive_power * heard_power);
      least += std::min(least_gain * least_gain * drive_power / heard_power, 1.0);
    }
    most_heard = std::max(most_heard, coherence / static_cast<double>(count));
    due = std::max(due, least / static_cast<double>(count));
  }
  const double chance = kBlockOverlap / static_cast<double>(blocks);
  const double deviation = chance * std::sqrt(kBinOverlap / static_cast<double>(count));
  return due > kClearlyDue * deviation && most_heard < chance + kLeastHeard * deviation;
}

}  // namespace qelora::randshake
