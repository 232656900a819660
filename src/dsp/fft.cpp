#include "dsp/fft.h"

#include <fftw3.h>

#include <cassert>
#include <mutex>

#include "dsp/arithmetic.h"

namespace qelora::dsp {
namespace {

/// FFTW lets any thread execute a plan, but only one at a time make or destroy one.
std::mutex planner_mutex;

/// Plans are estimated, not measured: measuring takes seconds for long blocks, overwrites the
/// buffers, and lets the last digits of a result differ from run to run.
template <typename Planner, typename... Arguments>
FftPlan MakePlan(Planner planner, std::size_t length, Arguments... arguments) {
  assert(length > 0);
  const std::scoped_lock lock(planner_mutex);
  return FftPlan(planner(static_cast<int>(length), arguments..., FFTW_ESTIMATE));
}

fftwf_complex* ForFftw(std::span<std::complex<float>> values) {
  return reinterpret_cast<fftwf_complex*>(values.data());
}

}  // namespace

void FftPlanDeleter::operator()(fftwf_plan_s* plan) const {
  const std::scoped_lock lock(planner_mutex);
  fftwf_destroy_plan(plan);
}

RealFft::RealFft(std::size_t length)
    : samples_(length),
      bins_(length / 2 + 1),
      forward_(MakePlan(fftwf_plan_dft_r2c_1d, length, samples_.data(), ForFftw(bins_))) {}

std::span<std::complex<float>> RealFft::Forward() {
  fftwf_execute(forward_.get());
  return bins_;
}

std::span<float> RealFft::Inverse() {
  if (!inverse_) inverse_ = MakePlan(fftwf_plan_dft_c2r_1d, Length(), ForFftw(bins_), samples_.data());
  fftwf_execute(inverse_.get());
  Scale(samples_, 1 / static_cast<float>(Length()));
  return samples_;
}

ComplexFft::ComplexFft(std::size_t length)
    : samples_(length),
      bins_(length),
      forward_(MakePlan(fftwf_plan_dft_1d, length, ForFftw(samples_), ForFftw(bins_), FFTW_FORWARD)) {}

std::span<std::complex<float>> ComplexFft::Forward() {
  fftwf_execute(forward_.get());
  return bins_;
}

std::span<std::complex<float>> ComplexFft::Inverse() {
  if (!inverse_) {
    inverse_ = MakePlan(fftwf_plan_dft_1d, Length(), ForFftw(bins_), ForFftw(samples_), FFTW_BACKWARD);
  }
  fftwf_execute(inverse_.get());
  Scale(samples_, 1 / static_cast<float>(Length()));
  return samples_;
}

}  // namespace qelora::dsp
