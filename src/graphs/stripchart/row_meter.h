#pragma once

#include <complex>
#include <cstdint>
#include <limits>
#include <span>

#include "dsp/quadrature.h"
#include "graphs/stripchart/quantity.h"
#include "server/dataport/channel_ref.h"

namespace qelora::stripchart {

/// A point without a value.
inline constexpr float kGap = std::numeric_limits<float>::quiet_NaN();

/// What a row measures, and the facts of its channel.
struct RowPlan {
  Kind kind = Kind::kRms;
  dataport::ChannelRef channel = {};
  float rate_hz = 0;
  float max_level = 0;
  float min_level = 0;
  float reference = 1;  ///< The level of 0 dB.
  float shift = 0;

  /// Rounding of the levels aside. One of a channel's identity and number may have changed.
  bool operator==(const RowPlan& other) const;
};

/// The cosine of the reference frequency that began at time zero, for all rows of one sampling rate.
class PhaseReference {
 public:
  PhaseReference(double reference_hz, float rate_hz) : cycles_per_sample_(reference_hz / rate_hz) {}

  /// Radians by which a block that begins with sample number `first` comes after it.
  double LagOf(std::span<const float> block, std::int64_t first);

 private:
  double cycles_per_sample_;
  dsp::QuadratureDetector detector_;
  std::size_t tuned_length_ = 0;
};

/// Makes one point of the blocks of an interval.
class RowMeter {
 public:
  /// `phase` must outlive the meter.
  RowMeter(const RowPlan& plan, PhaseReference& phase) : plan_(plan), phase_(&phase) {}

  /// A block without NaN that begins with sample number `first`. False when a frequency is wanted and it has no period.
  bool Add(std::span<const float> block, std::int64_t first);
  /// Then a longer one that ends there, of every `factor`th sample. False when it has none either, or no crossing for
  /// two of them.
  bool AddLonger(std::span<const float> block, int factor);
  /// Then the fact that the longest had none.
  void AddStandstill();
  /// Ends the interval. `kGap` when it had no block.
  float TakePoint();
  /// Forgets the blocks of the running interval.
  void Clear() { sums_ = {}; }

 private:
  struct Sums {
    int blocks = 0;
    /// The blocks' means are summed as their distances from the first, so that a constant leaves no rounding behind.
    double first_mean = 0;
    double drift = 0;
    double squared_drift = 0;
    double variance = 0;
    float min = std::numeric_limits<float>::infinity();
    float max = -std::numeric_limits<float>::infinity();
    int blocks_with_frequency = 0;
    double frequency_hz = 0;
    std::complex<double> direction = 0;
  };

  void AddMean(std::span<const float> block);
  void AddVariance(std::span<const float> block);
  void AddExtremes(std::span<const float> block);
  /// False when the block has no whole period above the noise, or when it `must_go_on` and has had no crossing for two.
  bool AddFrequency(std::span<const float> block, int factor = 1, bool must_go_on = false);
  double Mean() const;
  double Rms() const;
  double Frequency() const;
  /// Before any conversion to decibels.
  double Value() const;

  RowPlan plan_;
  PhaseReference* phase_;
  Sums sums_;
  /// Of the last block with a period; 0 when the next can't lie between two pulses. One that does swings far less.
  float pulse_swing_ = 0;
};

}  // namespace qelora::stripchart
