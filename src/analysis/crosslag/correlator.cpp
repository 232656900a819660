#include "analysis/crosslag/correlator.h"

#include <algorithm>
#include <cmath>

#include "dsp/arithmetic.h"
#include "dsp/convert.h"
#include "dsp/median.h"
#include "dsp/power.h"
#include "dsp/statistics.h"

namespace qelora::crosslag {
namespace {

void CopyWithoutMean(std::span<const float> samples, std::span<float> copy) {
  dsp::Convert(samples, copy, 1, static_cast<float>(dsp::Mean(samples)));
}

/// Faster than `std::abs`, which guards against an overflow that no signal reaches.
float Magnitude(std::complex<float> value) {
  return std::sqrt(value.real() * value.real() + value.imag() * value.imag());
}

}  // namespace

Correlator::Correlator(const CorrelationPlan& plan)
    : plan_(plan),
      quarter_(plan.length / 4),
      window_(dsp::WindowKind::kHann, 2 * quarter_),
      first_(plan.length),
      second_(plan.length),
      product_(plan.length) {
  if (plan.compensates_peak) compensator_.emplace(2 * quarter_);
  if (plan.removes_lines) line_filter_.emplace(plan.length);
  Clear();
}

void Correlator::Add(std::span<const float> first, std::span<const float> second) {
  const std::span<float> middle = MiddleOf(second_);
  CopyWithoutMean(first, first_.Samples());
  CopyWithoutMean(second.subspan(quarter_, middle.size()), middle);
  const Bins first_bins = first_.Forward();
  if (compensator_) CompensatePeak(first_bins);
  dsp::Multiply(middle, window_.Weights());
  const Bins second_bins = second_.Forward();
  if (line_filter_) {
    window_.Apply(MiddleOf(first_), MiddleOf(line_filter_->weighted_first));
    line_filter_->Remove(line_filter_->weighted_first.Forward(), first_bins);
    line_filter_->Remove(second_bins, second_bins);
  }

  const Bins lags = Correlate(first_bins, second_bins);
  // The positive frequencies hold half of a sum over N/2 weighted samples.
  const auto scale = static_cast<float>((plan_.inverts ? -4 : 4) / (plan_.length * window_.Mean()));
  for (std::size_t point = 0; point < sum_.level.size(); ++point) {
    const std::complex<float> value = scale * lags[LagOf(point)];
    sum_.level[point] += value.real();
    sum_.envelope[point] += Magnitude(value);
  }
  ++count_;
}

Correlation Correlator::TakeAverage() {
  Correlation average = sum_;
  dsp::Scale(average.level, 1 / static_cast<float>(count_));
  dsp::Scale(average.envelope, 1 / static_cast<float>(count_));
  Clear();
  return average;
}

void Correlator::Clear() {
  sum_.level.assign(2 * quarter_, 0);
  sum_.envelope.assign(2 * quarter_, 0);
  count_ = 0;
}

std::span<float> Correlator::MiddleOf(dsp::RealFft& transform) const {
  return transform.Samples().subspan(quarter_, 2 * quarter_);
}

Correlator::Bins Correlator::Correlate(Bins first, Bins second) {
  const Bins positive = product_.Bins().first(2 * quarter_);
  dsp::CrossPower(first, second, positive);
  const auto bin_of = [&](double edge_hz) {
    const double bin = edge_hz / plan_.rate_hz * plan_.length;
    return bin < static_cast<double>(positive.size()) ? static_cast<std::size_t>(bin) : 0;
  };
  std::ranges::fill(positive.first(bin_of(plan_.lower_edge_hz)), 0);
  if (const std::size_t upper = bin_of(plan_.upper_edge_hz)) std::ranges::fill(positive.subspan(upper), 0);
  return product_.Inverse();
}

void Correlator::CompensatePeak(Bins first) {
  const Bins lags = Correlate(first, second_.Forward());
  std::size_t peak = 0;
  float highest = 0;
  for (std::size_t point = 0; point < 2 * quarter_; ++point) {
    if (const float height = Magnitude(lags[LagOf(point)]); height > highest) {
      highest = height;
      peak = point;
    }
  }
  compensator_->Subtract(first_.Samples().subspan(2 * quarter_ - peak, 2 * quarter_), MiddleOf(second_));
}

void Correlator::LineFilter::Remove(Bins judged, Bins bins) {
  constexpr std::size_t kNeighbourhood = 15;
  constexpr float kBackgroundShare = 0.03f;  // A line stands 15 dB above the median.
  dsp::Power(judged, power);
  median = power;
  dsp::MedianFilter(median, kNeighbourhood);
  for (std::size_t bin = 0; bin < power.size(); ++bin) {
    if (median[bin] < kBackgroundShare * power[bin]) bins[bin] = 0;
  }
}

}  // namespace qelora::crosslag
