#include "analysis/modalscope/decay_fit.h"

#include <algorithm>
#include <cmath>
#include <complex>
#include <numbers>
#include <vector>

#include "dsp/statistics.h"

namespace qelora::modalscope {
namespace {

/// Stands for the decay rate when there is none; Q then reads 0.
constexpr double kNoDecay = -1e10;
constexpr double kPeriodsInWindow = 30;
constexpr std::size_t kFewestFittedPoints = 4;

struct Envelope {
  /// Squared, of the mean over the window that ends at each sample.
  std::vector<double> powers;
  /// Of the products with the cosine and, as the imaginary part, with the sine.
  std::complex<double> sum;
};

Envelope Demodulate(std::span<const float> x, double cycles_per_sample, std::size_t window) {
  const std::complex<double> turn = std::polar(1.0, 2 * std::numbers::pi * cycles_per_sample);
  std::complex<double> newest = 1, oldest = 1, sliding;
  Envelope envelope{std::vector<double>(x.size()), {}};
  for (std::size_t i = 0; i < x.size(); ++i) {
    const std::complex<double> product = newest * double{x[i]};
    newest *= turn;
    envelope.sum += product;
    sliding += product;
    if (i >= window) {
      sliding -= oldest * double{x[i - window]};
      oldest *= turn;
    }
    const std::complex<double> mean = sliding / static_cast<double>(window);
    envelope.powers[i] = mean.real() * mean.real() + mean.imag() * mean.imag();
  }
  return envelope;
}

/// Both for each second.
struct Slope {
  double value = kNoDecay;
  double error = 0;
};

/// By least squares. The values become the residuals.
Slope FitLine(std::vector<double>& values, double rate_hz) {
  const double count = static_cast<double>(values.size());
  const double middle = (count - 1) / 2;
  double moment = 0;
  for (std::size_t i = 0; i < values.size(); ++i) moment += (i - middle) * values[i];
  const double slope = moment / (count * (count * count - 1) / 12);
  for (std::size_t i = 0; i < values.size(); ++i) values[i] -= slope * (i - middle);
  return {slope < 0 ? slope * rate_hz : kNoDecay, dsp::StandardDeviation(values) * rate_hz / count};
}

}  // namespace

Resonance FitDecay(std::span<const float> ringing, double rate_hz, double frequency_hz, double floor) {
  const auto window =
      static_cast<std::size_t>(std::clamp<double>(kPeriodsInWindow * rate_hz / frequency_hz, 2, ringing.size() / 2));
  const Envelope envelope = Demodulate(ringing, frequency_hz / rate_hz, window);
  const std::vector<double>& powers = envelope.powers;
  const std::size_t top = std::max<std::size_t>(std::ranges::max_element(powers) - powers.begin(), window);

  std::vector<double> logarithms;
  for (std::size_t i = top; i < powers.size() && powers[i] > floor * floor; ++i) {
    logarithms.push_back(std::log(powers[i]) / 2);
  }
  const Slope slope = logarithms.size() >= kFewestFittedPoints ? FitLine(logarithms, rate_hz) : Slope{};

  const auto q_at = [=](double decay_rate) { return -std::numbers::pi * frequency_hz / decay_rate; };
  const double q = q_at(slope.value);
  const double spread = std::abs(q_at(slope.value - slope.error) - q_at(slope.value + slope.error)) / q;
  return {.frequency_hz = frequency_hz,
          .q = q,
          .q_spread_percent = spread < 1 ? 100 * spread : 100,
          .phase_degrees = std::atan2(envelope.sum.real(), envelope.sum.imag()) * 180 / std::numbers::pi,
          .delay_ms = (top - window) / rate_hz * 1000};
}

}  // namespace qelora::modalscope
