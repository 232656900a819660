#include "generators/common/shocks/engine/spectrum_worker.h"

#include <utility>

#include "dsp/arithmetic.h"

namespace qelora::shaker {
namespace {

constexpr double kLowestNaturalHz = 2;
constexpr double kDamping = 0.05;

}  // namespace

SpectrumWorker::SpectrumWorker(double rate_hz, std::vector<float> profile, std::function<void(ShockSpectra)> deliver)
    : srs_(rate_hz, kLowestNaturalHz, rate_hz / 4, kDamping),
      deliver_(std::move(deliver)),
      thread_(std::bind_front(&SpectrumWorker::Run, this), std::move(profile)) {}

void SpectrumWorker::Add(std::vector<float> record) {
  const std::lock_guard lock(mutex_);
  records_.push_back(std::move(record));
  added_.notify_one();
}

void SpectrumWorker::Run(const std::stop_token& stop, const std::vector<float>& profile) {
  const std::size_t count = srs_.UsableCount();
  ShockSpectra spectra{.frequencies_hz = {srs_.frequencies().begin(), srs_.frequencies().begin() + count},
                       .profile = SpectrumOf(profile),
                       .last = std::vector<float>(count),
                       .average = std::vector<float>(count)};
  while (!stop.stop_requested()) {
    deliver_(spectra);
    std::unique_lock lock(mutex_);
    if (!added_.wait(lock, stop, [this] { return !records_.empty(); })) return;
    const std::vector<float> record = std::move(records_.front());
    records_.pop_front();
    lock.unlock();

    spectra.last = SpectrumOf(record);
    const float share = 1.0f / static_cast<float>(++spectra.shocks);
    dsp::Accumulate(spectra.average, 1 - share, spectra.last, share);
  }
}

std::vector<float> SpectrumWorker::SpectrumOf(const std::vector<float>& record) {
  srs_.Compute(std::vector<double>(record.begin(), record.end()));
  return {srs_.spectrum().begin(), srs_.spectrum().begin() + srs_.UsableCount()};
}

}  // namespace qelora::shaker
