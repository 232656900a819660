#pragma once

#include <array>
#include <cstddef>
#include <functional>
#include <optional>
#include <span>
#include <vector>

#include "dsp/iir/cascade.h"

namespace qelora::vibgauge {

/// Acceleration is in the channel's unit, velocity in mm/s, and displacement in mm.
enum Quantity { kAcceleration, kVelocity, kDisplacement, kQuantities };

template <typename Value>
using PerQuantity = std::array<Value, kQuantities>;

enum class AccelerationUnit { kG, kMetresPerSecondSquared };

struct Band {
  double low_hz;
  double high_hz;

  /// The edges that the filters take at this rate.
  Band LimitedTo(double rate_hz) const;
};

/// Integrates an acceleration twice, limits all three signals to a band, and finds their peak and RMS values.
class VibrationChain {
 public:
  /// All values are infinite when no block of the interval could be used.
  struct Reading {
    PerQuantity<double> peak{};
    PerQuantity<double> rms{};
    /// The results of the blocks' reads, ORed.
    int read_result = 0;
    /// How long the filters had run when the interval began.
    double age_s = 0;
    /// The signal has a gap in the interval, after which the filters began anew.
    bool has_gap = false;
  };

  /// Gets each signal of a block in turn; that of a block that could not be used is infinite, and NaN in a gap.
  using Tap = std::function<void(Quantity, std::span<const double>)>;

  VibrationChain(double rate_hz, AccelerationUnit unit, const Band& band, int blocks_per_reading);

  /// Takes the next block of acceleration, and overwrites it. Its samples count only when `read_result` is 0.
  std::optional<Reading> Take(std::span<double> block, int read_result, const Tap& tap = {});

 private:
  struct Interval {
    PerQuantity<double> peak{};
    PerQuantity<double> squares{};
    std::size_t samples = 0;
    int blocks = 0;
    int read_result = 0;
    bool has_gap = false;

    Reading Finish() const;
  };

  friend class ChainBatch;

  /// Whether the block is fit to be filtered. Otherwise it is made infinite, or NaN.
  bool BeginBlock(std::span<double> block, int read_result);
  void Accumulate(Quantity quantity, std::span<const double> signal);
  std::optional<Reading> EndBlock();

  const double rate_hz_;
  const int blocks_per_reading_;
  /// Each makes its quantity from the one before it.
  PerQuantity<dsp::Cascade> filters_;
  Interval interval_;
  std::size_t filtered_samples_ = 0;  ///< Since the filters began.
};

/// Runs many chains at once, those of one rate and band side by side. It keeps only working arrays.
class ChainBatch {
 public:
  /// The block must stay until `Run`, which leaves in `reading` what `VibrationChain::Take` would return.
  void Add(VibrationChain& chain, std::span<const float> block, int read_result,
           std::optional<VibrationChain::Reading>& reading) {
    entries_.push_back({&chain, block, read_result, &reading});
  }
  void Run();

 private:
  static constexpr std::size_t kGroupSize = dsp::Cascade::kChannelsTogether;

  struct Entry {
    VibrationChain* chain;
    std::span<const float> block;
    int read_result;
    std::optional<VibrationChain::Reading>* reading;
  };

  void RunGroup(std::span<const Entry> group);

  std::vector<Entry> entries_;
  std::array<std::vector<double>, kGroupSize> signals_;
};

}  // namespace qelora::vibgauge
