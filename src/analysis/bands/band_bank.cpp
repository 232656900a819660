#include "analysis/bands/band_bank.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "analysis/bands/kernels/filter_file.h"
#include "platform/files.h"
#include "server/pathctl/pathctl.h"

namespace qelora::analysis {
namespace {

constexpr int kDecadeCount = DecadeBlocks::kCount;
constexpr float kUnknown = std::numeric_limits<float>::quiet_NaN();
constexpr double kLongestBlock = 55'000;
/// In a longer block the windows of third-octave bands lie further apart.
constexpr int kLongestDenseBlock = 20'000;

struct PairRange {
  int first;
  int last;
};
/// Which pairs run over each decade, from the slowest.
using Assignment = std::array<PairRange, kDecadeCount>;

bool IsFine(BandFraction fraction) {
  return fraction >= BandFraction::kTwelfth;
}

Assignment AssignPairs(BandFraction fraction, double rate_hz, BandUse use) {
  if (IsFine(fraction)) {
    const PairRange all{0, BandCount(fraction) / kDecadeCount - 1};
    return {all, all, all, all, all};
  }
  if (fraction == BandFraction::kThird) return {{{2, 11}, {2, 11}, {2, 11}, {2, 11}, {2, 12}}};
  if (rate_hz != kFastRateHz) return {{{0, 2}, {3, 6}, {7, 9}, {0, 2}, {3, 6}}};
  if (use == BandUse::kSpectrum) return {{{3, 5}, {6, 9}, {0, 2}, {3, 5}, {6, 9}}};
  return {{{3, 6}, {7, 9}, {0, 2}, {3, 6}, {7, 9}}};
}

int HopsPerKernel(BandFraction fraction, BandUse use, int block_length) {
  if (IsFine(fraction)) return use == BandUse::kSpectrum ? 2 : 20;
  return fraction == BandFraction::kThird && block_length > kLongestDenseBlock ? 2 : 10;
}

/// A fine band is as wide as that around its centre, but is measured at its lower edge.
std::vector<KernelPair> DesignFinePairs(BandFraction fraction) {
  const int per_octave = BandsPerOctave(fraction);
  std::vector<KernelPair> pairs;
  for (int band = 0; band < BandCount(fraction) / kDecadeCount; ++band) {
    const double centre_hz = 1000 * OctaveRatio(1.0 * band / per_octave);
    pairs.push_back(
        BuildBandKernel(centre_hz * OctaveRatio(-0.5 / per_octave), BandKernelLength(centre_hz, per_octave)));
  }
  return pairs;
}

/// None when the file is missing or damaged.
std::vector<KernelPair> ReadPairs(BandFraction fraction, double rate_hz, BandUse use, const QString& folder) {
  const bool fast = rate_hz == kFastRateHz && use == BandUse::kSpectrum;
  const char* name = fraction == BandFraction::kOctave ? (fast ? kFastOctaveFile : kOctaveFile)
                                                       : (fast ? kFastThirdOctaveFile : kThirdOctaveFile);
  const QByteArray bytes = platform::ReadWholeFile(folder + name).value_or(QByteArray());
  return DecodeFilterFile(bytes).value_or(std::vector<KernelPair>());
}

}  // namespace

std::optional<BandBank> BandBank::Build(BandFraction fraction, double rate_hz, BandUse use, const QString& folder) {
  if (!(rate_hz > 0)) rate_hz = kKernelRateHz;
  const std::vector<KernelPair> pairs =
      IsFine(fraction) ? DesignFinePairs(fraction) : ReadPairs(fraction, rate_hz, use, folder);
  const int last_pair = std::ranges::max(AssignPairs(fraction, rate_hz, use), {}, &PairRange::last).last;
  if (std::ssize(pairs) <= last_pair) return std::nullopt;
  return BandBank(fraction, rate_hz, use, pairs);
}

QString BandBank::FilterFolder() {
  return pathctl::CPathctlCtrl::Pathctl(pathctl::kInstallLocation);
}

BandBank::BandBank(BandFraction fraction, double rate_hz, BandUse use, std::span<const KernelPair> pairs)
    : frequencies_hz_(BandFrequencies(fraction, rate_hz, use)), filters_(pairs.begin(), pairs.end()) {
  int history = 0;
  for (const auto& [in_phase, quadrature] : pairs) {
    history = std::max(history, static_cast<int>(std::max(in_phase.size(), quadrature.size())));
  }
  slack_ = std::ranges::max_element(filters_, {}, &BandFilter::Reach)->Reach();

  int decade = kDecadeCount;
  for (const auto [first_pair, last_pair] : AssignPairs(fraction, rate_hz, use)) {
    --decade;
    const double step_samples = rate_hz * kBandStepSeconds / std::pow(10, decade);
    const int block_length = static_cast<int>(std::min(step_samples + history + 1, kLongestBlock));
    block_lengths_[decade] = block_length;
    for (int pair = first_pair; pair <= last_pair; ++pair) {
      // Every window ends among the step's own samples.
      const int length = static_cast<int>(pairs[pair].in_phase.size());
      const int hop = std::max(length / HopsPerKernel(fraction, use, block_length), 1);
      const int count = (block_length - history + hop - 1) / hop;
      bands_.push_back({decade, pair, {.first = history - length, .hop = hop, .count = count}});
    }
  }
}

void BandBank::Measure(const DecadeBlocks& blocks, std::span<float> powers) const {
  std::ranges::transform(bands_, powers.begin(), [&](const Band& band) {
    const float power = filters_[band.filter].Power(blocks[band.decade].data(), band.windows);
    return std::isfinite(power) ? power : kUnknown;
  });
}

void BandBank::Measure(const DecadeBlocks& first, const DecadeBlocks& second, CrossBands& powers) const {
  for (std::size_t i = 0; i < bands_.size(); ++i) {
    const auto& [decade, filter, windows] = bands_[i];
    BandCross power = filters_[filter].Cross(first[decade].data(), second[decade].data(), windows);
    if (!std::isfinite(power.first + power.second)) power = {kUnknown, kUnknown, kUnknown, kUnknown, kUnknown};
    powers.magnitude[i] = power.magnitude;
    powers.first[i] = power.first;
    powers.second[i] = power.second;
    powers.real[i] = power.real;
    powers.imaginary[i] = power.imaginary;
  }
}

}  // namespace qelora::analysis
