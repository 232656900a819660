#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <thread>
#include <vector>

#include "dsp/srs.h"

namespace qelora::shaker {

/// Shock response spectra at 5 % damping. Each has a value for every frequency, 0 while it is not known.
struct ShockSpectra {
  std::vector<float> frequencies_hz = {};
  std::vector<float> profile = {};
  std::vector<float> last = {};
  std::vector<float> average = {};
  int shocks = 0;  ///< In the average.
};

/// Computes the spectrum of every shock that it is given, in their order, on a thread of its own.
class SpectrumWorker {
 public:
  /// `profile` is the required pulse, if there is one. `deliver` is called on the worker's thread: once the profile's
  /// spectrum is known, and after each shock.
  SpectrumWorker(double rate_hz, std::vector<float> profile, std::function<void(ShockSpectra)> deliver);

  void Add(std::vector<float> record);

 private:
  void Run(const std::stop_token& stop, const std::vector<float>& profile);
  std::vector<float> SpectrumOf(const std::vector<float>& record);

  dsp::Srs srs_;
  const std::function<void(ShockSpectra)> deliver_;
  std::mutex mutex_;
  std::condition_variable_any added_;
  std::deque<std::vector<float>> records_;
  std::jthread thread_;
};

}  // namespace qelora::shaker
