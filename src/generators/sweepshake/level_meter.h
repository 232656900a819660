#pragma once

#include <optional>
#include <span>
#include <vector>

#include "dsp/fir.h"
#include "generators/common/control/channel_setup.h"
#include "generators/common/control/motion.h"
#include "generators/sweepshake/swing.h"

namespace qelora::sweepshake {

/// Whether two periods fit into the longest block, and the samples show the crest.
bool IsMeasurable(double frequency_hz, double rate_hz);

/// How many whole periods a level is measured over: at least 2, and at least 20 ms.
int PeriodsPerBlock(double frequency_hz);

/// The amplitudes of one sensor's sine.
struct Reading {
  double level_g = 0;      ///< By the sensor's method.
  double selective_g = 0;  ///< Only of a control channel, or by that method.
  bool is_answer = false;  ///< Whether the most that a control channel gives is its answer to the drive, however weak.
  /// Only of a sensor that guards the shaker.
  double velocity_mm_s = 0;
  double displacement_mm = 0;
  /// The true levels are above those that were measured.
  bool is_overloaded = false;
};

/// Measures levels over the whole periods of the drive that end last before a moment. Every function that returns an
/// optional returns nothing when a read was refused or has a gap.
class LevelMeter {
 public:
  /// It filters off what lies well above `highest_hz`. `reference_mv` is the amplitude of the reference channels.
  LevelMeter(shaker::Port& port, double highest_hz, double reference_mv);

  /// How far back the data of a measurement reach.
  double BlockSeconds(double frequency_hz) const;

  /// Finds the periods for the `Measure` calls that follow, and returns the drive's amplitude in mV. A drive that is
  /// silent, or has no whole period, has none.
  std::optional<double> MeasureDrive(double frequency_hz, double end_s);
  /// For measuring noise, without a drive and a filter: takes the whole periods of the last second.
  void TakeLastSecond(double frequency_hz, double end_s);
  std::optional<Reading> Measure(const shaker::CHANNELINFO& sensor);
  /// Whether a gap was all that kept the last measurement from a result.
  bool HasMetGap() const { return last_read_ == shaker::ReadResult::kGap; }

 private:
  std::size_t BlockLength(double frequency_hz) const;
  /// False when there is nothing to measure.
  bool Read(shaker::ChannelId channel, std::span<float> samples);
  bool ReadReferences();
  bool FindPeriods(int most);
  std::span<const float> Periods(const std::vector<float>& block) const;
  double SelectiveAmplitude(std::span<const float> periods) const;

  shaker::Port& port_;
  const double rate_hz_;
  const double reference_mv_;
  dsp::BlockFir filter_;
  SwingMeter swing_;
  shaker::DoubleIntegrator integrator_;

  shaker::ReadResult last_read_ = shaker::ReadResult::kWhole;
  double end_s_ = 0;
  double frequency_hz_ = 0;
  bool is_filtered_ = true;
  std::size_t first_ = 0;
  std::size_t count_ = 0;
  std::vector<float> block_;
  std::vector<float> sine_;
  std::vector<float> cosine_;
};

}  // namespace qelora::sweepshake
