#pragma once

#include <cstdint>
#include <optional>
#include <span>

namespace qelora::shaker {

/// A channel's identity, which outlives every shift of the server's list.
using ChannelId = std::int32_t;

/// Where a channel's converter clips, in the channel's unit.
struct MeasuringRange {
  double low = 0;
  double high = 0;
};

/// What a read gave. A sensor whose converter clips reads too low, and a loop that believes it drives the shaker ever
/// harder. From the worst to the best.
enum class ReadResult {
  kRefused,   ///< Nothing: the block is not there.
  kGap,       ///< Nothing to measure: a module has lost some of the samples, and a peak may be among them.
  kClipped,   ///< The true level is above that of the samples.
  kPeaksCut,  ///< So few samples clip that a level is as it was, but a peak is not.
  kWhole,
};

/// Whether there is something to measure.
constexpr bool IsUnbroken(ReadResult read) {
  return read > ReadResult::kGap;
}

/// Whether the true peak is above the highest sample. To a guard, such a peak lies above every limit.
constexpr bool HasCutPeaks(ReadResult read) {
  return read == ReadResult::kClipped || read == ReadResult::kPeaksCut;
}

/// All that a control law knows of the world: one output, and the channels that it reads and publishes. Times are
/// those of the output, which never begin anew, and a block is named by the time just after its last sample.
class Port {
 public:
  virtual ~Port() = default;

  /// 0 for a channel that is not listed.
  virtual double Rate(ChannelId channel) = 0;
  /// How far the channel has come; empty when it is not listed.
  virtual std::optional<double> Time(ChannelId channel) = 0;
  [[nodiscard]] ReadResult Read(ChannelId channel, double end_s, std::span<float> samples);
  /// For a time whose longer blocks are still disturbed: `kClipped` when all of the newest samples are, and else
  /// `kWhole`.
  [[nodiscard]] ReadResult Probe(ChannelId channel, double end_s);

  /// The channel that reads the output back, in mV after the attenuator. Its time is the output's.
  virtual ChannelId Echo() = 0;
  /// Changes whenever the modules restart, which drops all that is queued.
  virtual double Origin() = 0;
  virtual double OutputRate() = 0;

  /// The program's own channel number `index`.
  virtual ChannelId Published(int index) = 0;
  virtual void Publish(int index, double end_s, std::span<const float> samples) = 0;

 private:
  /// Nothing else may move the shaker.
  friend class Output;

  /// False when the block is refused. Lost samples are NaN.
  virtual bool Fetch(ChannelId channel, double end_s, std::span<float> samples) = 0;
  /// Empty, from 0 to 0, for a channel that is not listed.
  virtual MeasuringRange Range(ChannelId channel) = 0;
  /// Returns 0 or a `dataport::WriteCode`.
  virtual int Write(double end_s, std::span<const float> millivolts) = 0;
  [[nodiscard]] virtual bool SetAttenuation(float factor) = 0;

  double ClippedShare(ChannelId channel, std::span<const float> samples);
};

}  // namespace qelora::shaker
