#include "simulator/section_filter.h"

#include <cmath>
#include <numbers>

namespace qelora::simulator {
namespace {

/// A state that has died away is set to 0 before it reaches the numbers on which a processor is slow.
constexpr double kDiedAway = 1e-150;

/// The g of s = (z - 1) / (g (z + 1)), pre-warped at the natural frequency if that is below a quarter of the rate.
double HalfStepS(const Section& section, double rate_hz) {
  const double omega = section.order == 2 ? std::sqrt(section.a[0]) : section.a[0];
  const double half_step_s = 0.5 / rate_hz;
  const bool is_warped = omega > 0 && omega * half_step_s < std::numbers::pi / 4;
  return is_warped ? std::tan(omega * half_step_s) / omega : half_step_s;
}

}  // namespace

void SectionFilter::SetRate(double rate_hz) {
  const auto& [order, b, a] = section_;
  const double g = HalfStepS(section_, rate_hz);
  // A chain of trapezoidal integrators, x -> first -> second; a section of lower order leaves the last ones out.
  const double g1 = order >= 1 ? g : 0;
  const double g2 = order == 2 ? g : 0;
  const auto of_stage = [&](const auto& coefficients, int stage) {
    return stage <= section_.order ? coefficients[section_.order - stage] : 0;
  };
  const double feedback1 = of_stage(a, 1);
  const double feedback2 = of_stage(a, 2);
  const double scale = 1 / (1 + feedback1 * g1 + feedback2 * g1 * g2);
  const Weights x{-(feedback1 + feedback2 * g2) * scale, -feedback2 * scale, scale};
  for (int source = 0; source < std::ssize(x); ++source) {
    const double integral1 = g1 * x[source] + (source == 0);
    const double integral2 = g2 * integral1 + (source == 1);
    next_first_[source] = integral1 + g1 * x[source];
    next_second_[source] = integral2 + g2 * integral1;
    output_[source] = of_stage(b, 0) * x[source] + of_stage(b, 1) * integral1 + of_stage(b, 2) * integral2;
  }
}

void SectionFilter::Filter(std::span<double> samples) {
  // Copies, which no store to a sample can change, stay in registers.
  const Weights next_first = next_first_;
  const Weights next_second = next_second_;
  const Weights output = output_;
  double first = first_;
  double second = second_;
  for (double& sample : samples) {
    const auto weigh = [first, second, input = sample](const Weights& weights) {
      return weights[2] * input + weights[0] * first + weights[1] * second;
    };
    sample = weigh(output);
    first = weigh(next_first);
    second = weigh(next_second);
  }
  first_ = std::abs(first) < kDiedAway ? 0 : first;
  second_ = std::abs(second) < kDiedAway ? 0 : second;
}

}  // namespace qelora::simulator
