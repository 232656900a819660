#include "dsp/iir/weighting.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <complex>
#include <numbers>

#include "dsp/iir/sections.h"

namespace qelora::dsp {
namespace {

using std::numbers::pi;

/// One real root of a transfer function in s, or a pair of them.
struct Roots {
  double hz = 0;
  double q = kButterworthQ;
  int count = 2;

  /// The squared modulus of their polynomial in s, which is 1 at 0 Hz; of roots at 0 Hz that of the powers of s.
  double Analog(double at_hz) const {
    if (hz == 0) return std::pow(at_hz, 2 * count);
    const double ratio = std::pow(at_hz / hz, 2);
    return count == 1 ? 1 + ratio : count == 2 ? std::pow(1 - ratio, 2) + ratio / (q * q) : 1;
  }

  /// Their polynomial in 1/z. Each root is where the sampled answer to an impulse has it, which holds at any rate.
  std::array<double, 3> Digital(double rate_hz) const {
    const double angle = 2 * pi * hz / rate_hz;
    if (count < 2) return {1, count == 1 ? -std::exp(-angle) : 0, 0};
    const double decay = std::exp(-angle / (2 * q));
    const std::complex<double> spread = std::sqrt(std::complex(1 / (4 * q * q) - 1));
    return {1, -2 * decay * std::cosh(angle * spread).real(), decay * decay};
  }
};

constexpr Roots Single(double hz) {
  return {.hz = hz, .count = 1};
}
constexpr Roots kNoRoots{.count = 0};
constexpr Roots kTwoAtZero{};

struct Section {
  Roots zeros;
  Roots poles;
};

Section HighPass(double hz, double q = kButterworthQ) {
  return {kTwoAtZero, {hz, q}};
}
Section FirstOrderHighPass(double hz) {
  return {Single(0), Single(hz)};
}
Section LowPass(double hz, double q = kButterworthQ) {
  return {kNoRoots, {hz, q}};
}

/// The squared modulus of the analogue curve, but for a factor.
double Power(std::span<const Section> sections, double hz) {
  double power = 1;
  for (const auto& [zeros, poles] : sections) power *= zeros.Analog(hz) / poles.Analog(hz);
  return power;
}

/// |b0 + b1/z + b2/z^2|^2 at a frequency that is a share of the rate.
double DigitalPower(double b0, double b1, double b2, double share) {
  const std::complex<double> delay = std::polar(1.0, -2 * pi * share);
  return std::norm(b0 + delay * (b1 + delay * b2));
}

/// The numerator that has these squared moduli. In x = sin^2(pi * share) they lie on a parabola.
Biquad NumeratorThrough(const std::array<double, 3>& shares, const std::array<double, 3>& powers) {
  std::array<double, 3> x;
  std::ranges::transform(shares, x.begin(), [](double share) { return std::pow(std::sin(pi * share), 2); });
  const double slope = (powers[1] - powers[0]) / (x[1] - x[0]);
  const double bend = ((powers[2] - powers[1]) / (x[2] - x[1]) - slope) / (x[2] - x[0]);
  const auto modulus = [&](double at) {
    return std::sqrt(std::max(powers[0] + (at - x[0]) * (slope + (at - x[1]) * bend), 0.0));
  };
  const double at_zero = modulus(0), at_half_rate = modulus(1);
  const double mean = (at_zero + at_half_rate) / 2;
  const double b0 = (mean + std::sqrt(std::max(mean * mean - bend / 4, 0.0))) / 2;
  return {.b0 = b0, .b1 = (at_zero - at_half_rate) / 2, .b2 = bend / 16 / b0};
}

/// Follows the analogue curve, times `scale`, up to 0.4 of the rate within 0.3 dB. The first section, a low-pass,
/// has no zeros of its own: they are set to bring the whole back to the curve. None when another section has a corner
/// that does not lie below half the rate.
std::vector<Biquad> Design(std::span<const Section> sections, double scale, double rate_hz) {
  const Roots& low_pass = sections.front().poles;
  const auto [a0, a1, a2] = low_pass.Digital(rate_hz);
  std::vector<Biquad> biquads{{}};
  double high_pass_hz = 0;
  for (const auto& [zeros, poles] : sections.subspan(1)) {
    if (zeros.count > 0 && std::max(zeros.hz, poles.hz) >= rate_hz / 2) return {};
    if (zeros.count > 0 && zeros.hz == 0) high_pass_hz = std::max(high_pass_hz, poles.hz);
    const auto b = zeros.Digital(rate_hz), a = poles.Digital(rate_hz);
    const double gain = zeros.hz == 0 && zeros.count > 0 ? 1 : (a[0] + a[1] + a[2]) / (b[0] + b[1] + b[2]);
    biquads.push_back({gain * b[0], gain * b[1], gain * b[2], a[1], a[2]});
  }

  const double middle = std::sqrt(high_pass_hz * low_pass.hz) / rate_hz;
  const std::array shares{std::min(middle, 0.05), 0.25, 0.42};
  std::array<double, 3> wanted;
  for (std::size_t i = 0; i < shares.size(); ++i) {
    wanted[i] = scale * Power(sections, shares[i] * rate_hz) * DigitalPower(a0, a1, a2, shares[i]);
    for (const Biquad& other : std::span(biquads).subspan(1)) {
      wanted[i] *=
          DigitalPower(1, other.a1, other.a2, shares[i]) / DigitalPower(other.b0, other.b1, other.b2, shares[i]);
    }
  }
  biquads.front() = NumeratorThrough(shares, wanted);
  biquads.front().a1 = a1;
  biquads.front().a2 = a2;
  return biquads;
}

/// The parameters of ISO 8041, whose symbols stand beside them.
struct VibrationWeighting {
  double high_pass_hz;            // f1
  double low_pass_hz;             // f2
  double transition_zero_hz = 0;  // f3
  Roots transition = kNoRoots;    // f4, Q4
  Roots step_start = kNoRoots;    // f5, Q5
  Roots step_end = kNoRoots;      // f6, Q6
  double gain = 1;                // K
  double step_gain = 1;           ///< What the step rises by.
};

constexpr double kHandLowHz = 6.309573444801933;       // 10^0.8
constexpr double kHandHighHz = 1258.9254117941675;     // 10^3.1
constexpr double kBuildingLowHz = 0.7943282347242815;  // 10^-0.1

/// In the order of WeightingKind.
constexpr auto kVibrationWeightings = std::to_array<VibrationWeighting>({
    {0.4, 100, 16, {16, 0.55}, {2.5, 0.9}, {4, 0.95}, 1.024, 2.562169859},       // Wb
    {0.4, 100, 8, {8, 0.63}},                                                    // Wc
    {0.4, 100, 2, {2, 0.63}},                                                    // Wd
    {0.4, 100, 1, {1, 0.63}},                                                    // We
    {0.08, 0.63, 0, {0.25, 0.86}, {0.0625, 0.8}, {0.1, 0.8}, 1, 2.544731408},    // Wf
    {kHandLowHz, kHandHighHz, 15.91549431, {15.91549431, 0.64}},                 // Wh
    {0.4, 100, 0, kNoRoots, {3.75, 0.91}, {5.32, 0.91}, 1, 2.010587414},         // Wj
    {0.4, 100, 12.5, {12.5, 0.63}, {2.37, 0.91}, {3.35, 0.91}, 1, 1.999153179},  // Wk
    {kBuildingLowHz, 100, 5.68410511, {5.68410511, 0.5}},                        // Wm
    {kHandLowHz, kHandHighHz},                                                   // Fh
    {0.4, 100},                                                                  // Fk
    {0.8, 100},                                                                  // Fm
});
static_assert(kVibrationWeightings.size() == static_cast<std::size_t>(WeightingKind::kA));

std::vector<Biquad> DesignVibration(const VibrationWeighting& weighting, double rate_hz) {
  std::vector sections{LowPass(weighting.low_pass_hz), HighPass(weighting.high_pass_hz)};
  if (weighting.transition.count > 0) {
    const double zero_hz = weighting.transition_zero_hz;
    sections.push_back({zero_hz > 0 ? Single(zero_hz) : kNoRoots, weighting.transition});
  }
  double gain = weighting.gain;
  if (weighting.step_start.count > 0) {
    sections.push_back({weighting.step_start, weighting.step_end});
    gain *= weighting.step_gain * std::pow(weighting.step_start.hz / weighting.step_end.hz, 4);
  }
  // The high-pass comes to 1 at high frequencies when its s is taken in terms of its corner.
  return Design(sections, std::pow(gain / std::pow(weighting.high_pass_hz, 2), 2), rate_hz);
}

/// The sound weightings have 0 dB at 1 kHz. In A two of the high-passes of first order make a pair.
std::vector<Biquad> DesignSound(WeightingKind kind, double rate_hz) {
  constexpr double kFirstHz = 107.65265, kSecondHz = 737.86223;
  std::vector sections{LowPass(12'194.217, 0.5), HighPass(20.598997, 0.5)};
  if (kind == WeightingKind::kA) {
    const double hz = std::sqrt(kFirstHz * kSecondHz);
    sections.push_back(HighPass(hz, hz / (kFirstHz + kSecondHz)));
  }
  if (kind == WeightingKind::kB) sections.push_back(FirstOrderHighPass(158.48932));
  if (kind == WeightingKind::kD) {
    const double zeros_hz = std::sqrt(1'037'918.48), poles_hz = std::sqrt(9'837'328.0);
    sections = {{kNoRoots, Single(1160)},
                FirstOrderHighPass(282.7),
                {{zeros_hz, zeros_hz / 1039.6}, {poles_hz, poles_hz / 3424}}};
  }
  return Design(sections, 1 / Power(sections, 1000), rate_hz);
}

}  // namespace

bool CIirFreqCorrectionDouble::SetKind(WeightingKind kind) {
  kind_ = kind;
  return DesignAs(FilterType::kWeighting);
}

std::vector<Biquad> CIirFreqCorrectionDouble::DesignSections() {
  if (kind_ > WeightingKind::kD || kind_ < WeightingKind::kWb) return {};
  if (kind_ >= WeightingKind::kA) return DesignSound(kind_, rate());
  return DesignVibration(kVibrationWeightings[static_cast<std::size_t>(kind_)], rate());
}

}  // namespace qelora::dsp
