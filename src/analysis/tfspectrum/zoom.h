#pragma once

#include <complex>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "analysis/tfspectrum/heterodyne.h"
#include "analysis/tfspectrum/kernel.h"

namespace qelora::tfspectrum {

/// The newest baseband samples, the oldest first.
struct Trace {
  std::vector<float> re;
  std::vector<float> im;
  double seconds = 0;
};

/// From a channel's samples to the rows of its spectrogram. Each row is made at its own baseband sample, so the rows do
/// not depend on how the input is cut into blocks.
class Zoom {
 public:
  Zoom(const Geometry& geometry, Transform transform);

  /// See `Heterodyne::LeadLength`.
  int LeadLength() const { return heterodyne_.LeadLength(); }

  /// The rows, end to end, that these samples complete.
  std::vector<float> Process(std::span<const float> samples);
  /// Starts the history anew, for samples that do not follow the last ones.
  void Reset();

  /// How long after the first sample since the start the newest row ends.
  double NewestRowSeconds() const;
  /// Whole seconds until the first row; 0 in the last of them, after it, and when there never will be one.
  int Countdown() const;
  /// Shorter than `interval_s` while the history is.
  Trace NewestTrace(double interval_s) const;

 private:
  std::complex<float> Remembered(std::int64_t sample) const { return history_[sample % kHistoryCapacity]; }
  bool IsRowDue() const;

  const Geometry geometry_;
  const int window_length_ = geometry_.WindowLength();
  Heterodyne heterodyne_;
  /// None when the transform is longer than the history.
  std::optional<Kernel> kernel_;
  std::vector<std::complex<float>> history_;
  std::vector<std::complex<float>> newest_;
  std::int64_t samples_ = 0;
  std::int64_t rows_ = 0;
};

}  // namespace qelora::tfspectrum
