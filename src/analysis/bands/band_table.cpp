#include "analysis/bands/band_table.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

#include "analysis/bands/kernels/kernel.h"

namespace qelora::analysis {
namespace {

constexpr std::array kNominalOctavesHz{0.125,  0.25,   0.5,    1.0,      2.0,      4.0,      8.0,
                                       16.0,   31.5,   63.0,   125.0,    250.0,    500.0,    1000.0,
                                       2000.0, 4000.0, 8000.0, 16'000.0, 31'500.0, 63'000.0, 125'000.0};

/// A rate with nominal labels of its own has them from further up the list. Others have the lowest, in proportion.
double OctaveLabel(int band, double rate_hz, BandUse use) {
  if (rate_hz == kFastRateHz) return kNominalOctavesHz[band + 3];
  if (rate_hz == 2 * kKernelRateHz && use == BandUse::kSpectrum) return kNominalOctavesHz[band + 1];
  return kNominalOctavesHz[band] * rate_hz / kKernelRateHz;
}

/// The preferred number for the frequency; those between 8.5 and 9 have none.
double NominalThird(double frequency_hz) {
  constexpr struct {
    double up_to;
    double nominal;
  } kMantissas[] = {{1.1, 1},    {1.3, 1.25}, {1.7, 1.6}, {2.1, 2},   {2.6, 2.5},
                    {3.3, 3.15}, {4.4, 4},    {5.5, 5},   {6.5, 6.3}, {8.5, 8}};
  const double decade_hz = std::pow(10, std::floor(std::log10(frequency_hz)));
  const double mantissa = frequency_hz / decade_hz;
  for (const auto& [up_to, nominal] : kMantissas) {
    if (mantissa <= up_to) return nominal * decade_hz;
  }
  return mantissa <= 9 ? frequency_hz : 10 * decade_hz;
}

/// The last band is the highest whose upper edge is at or below half the rate.
double ThirdLabel(int band, double rate_hz) {
  const double last_from_kilohertz = std::floor(3 * std::log2(rate_hz / 2 / 1000) - 0.5);
  const int below_last = BandCount(BandFraction::kThird) - 1 - band;
  return NominalThird(1000 * std::exp2((last_from_kilohertz - below_last) / 3));
}

/// The first band is at the lower edge of 1000 Hz in the slowest decade.
double FineLabel(int band, double rate_hz, BandFraction fraction) {
  constexpr double kSlowestDecade = 10'000;
  return 1000 * OctaveRatio((band - 0.5) / BandsPerOctave(fraction)) * rate_hz / kKernelRateHz / kSlowestDecade;
}

}  // namespace

int BandsPerOctave(BandFraction fraction) {
  return std::array{1, 3, 12, 24}[static_cast<int>(fraction)];
}

int BandCount(BandFraction fraction) {
  return std::array{17, 51, 200, 400}[static_cast<int>(fraction)];
}

std::vector<double> BandFrequencies(BandFraction fraction, double rate_hz, BandUse use) {
  std::vector<double> frequencies_hz;
  for (int band = 0; band <= BandCount(fraction); ++band) {
    frequencies_hz.push_back(fraction == BandFraction::kOctave  ? OctaveLabel(band, rate_hz, use)
                             : fraction == BandFraction::kThird ? ThirdLabel(band, rate_hz)
                                                                : FineLabel(band, rate_hz, fraction));
  }
  return frequencies_hz;
}

std::vector<float> PowerFactors(std::span<const double> frequencies_hz, int derivatives) {
  std::vector<float> factors(frequencies_hz.size());
  std::ranges::transform(frequencies_hz, factors.begin(), [derivatives](double frequency_hz) {
    return static_cast<float>(std::pow(2 * std::numbers::pi * frequency_hz, 2 * derivatives));
  });
  return factors;
}

}  // namespace qelora::analysis
