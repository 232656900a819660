#pragma once

#include <array>
#include <cstddef>
#include <functional>
#include <optional>
#include <span>
#include <vector>

#include "dsp/iir/cascade.h"
#include "dsp/iir/onset.h"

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

/// The results of an averaging time. They are infinite when no block of it could be read, and NaN while there is
/// nothing to tell: in a gap, and until the filters have settled after it.
struct Levels {
  PerQuantity<double> peak{};
  PerQuantity<double> rms{};
};

/// Integrates an acceleration twice, limits all three signals to a band, and finds their peak and RMS values.
class VibrationChain {
 public:
  struct Reading : Levels {
    /// The results of the blocks' reads, ORed.
    int read_result = 0;
    /// What the part of the band above some 10 Hz has, whose filters settle within a second.
    Levels upper_part = {};
  };

  /// Gets each signal of a block in turn. That of a block that could not be read is infinite; it is empty in a gap and
  /// while its filters settle.
  using Tap = std::function<void(Quantity, std::span<const double>)>;

  VibrationChain(double rate_hz, AccelerationUnit unit, const Band& band, int blocks_per_reading);

  /// Takes the next block of acceleration, and overwrites it. Its samples count only when `read_result` is 0.
  std::optional<Reading> Take(std::span<double> block, int read_result, const Tap& tap = {});

 private:
  struct Interval {
    PerQuantity<double> peak{};
    PerQuantity<double> squares{};
    PerQuantity<std::size_t> samples{};
    int blocks = 0;
    int lost_blocks = 0;
    int read_result = 0;

    Reading Finish() const;
  };

  friend class ChainBatch;

  /// Whether the block goes through the filters.
  bool BeginBlock(std::span<double> block, int read_result);
  /// False while the signal is not true yet; it is then left out.
  bool Accumulate(Quantity quantity, std::span<const double> signal);
  std::optional<Reading> EndBlock();

  const int blocks_per_reading_;
  /// Each makes its quantity from the one before it.
  PerQuantity<dsp::Cascade> filters_;
  /// How long the filters up to each quantity remember a break, in samples.
  PerQuantity<std::size_t> memories_;
  dsp::Onset onset_;
  Interval interval_;
  /// One chain, or none when the whole band settles as soon.
  std::vector<VibrationChain> upper_part_;
  std::vector<double> copy_;
};

/// Runs many chains at once, those of one rate and band side by side. It keeps only working arrays.
class ChainBatch {
 public:
  /// The block must stay until `Run`, which leaves in `reading` what `VibrationChain::Take` would return, but for
  /// the upper part.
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
