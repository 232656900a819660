#pragma once

#include <array>
#include <chrono>
#include <optional>
#include <vector>

#include "simulator/front_end.h"
#include "simulator/time_code_source.h"
#include "simulator/wire/buffers.h"

namespace qelora::simulator {

/// One run of an emulated module's converters, from the tick on which both start. A DAC that has nothing to play is
/// silent at once. Only when the run itself is called late do both wait for it, for `kHoldS` at most, and then catch
/// up: the driver has its time from the same computer.
class Converters {
 public:
  struct Plan {
    std::uint32_t input_mask = 0;
    std::uint32_t output_mask = 0;
    double adc_rate_hz = 0;
    double dac_rate_hz = 0;
    int adc_sample_words = 1;
    int dac_sample_words = 1;
    double speed = 1;                  ///< Of the module's clock, by which the rates hold.
    std::chrono::nanoseconds start{};  ///< Of the monotonic clock.
  };

  /// What may change in mid-run.
  struct Levels {
    std::array<double, qxadc::kMaxAdcChannels> gains{};
    Attenuation attenuation{};
  };

  Converters(FrontEnd& front_end, const Plan& plan, std::optional<TimeCodeSource> time_codes);

  /// Does what is due at `now`. A converter without a buffer stands, and must stay so.
  void Advance(std::chrono::nanoseconds now, const Levels& levels, const WireFaults& faults, AdcBuffer* adc,
               DacBuffer* dac);

  bool HasOutputs() const { return !outputs_.empty(); }
  void DropOutputs() { outputs_.clear(); }

 private:
  /// How far the run can go on what the DAC has.
  std::chrono::nanoseconds Supplied(const DacBuffer& dac) const;
  /// How far the run goes now.
  std::chrono::nanoseconds EndAt(std::chrono::nanoseconds now, const DacBuffer* dac);
  void QueueOutputs(std::int64_t end, DacBuffer& dac);
  void SampleInputs(std::int64_t end, const WireFaults& faults, AdcBuffer& adc);

  FrontEnd& front_end_;
  const Plan plan_;
  std::optional<TimeCodeSource> time_codes_;
  std::vector<FrontEnd::Channel> inputs_;
  std::vector<int> outputs_;

  std::chrono::nanoseconds called_at_;
  std::chrono::nanoseconds patience_{0};  ///< With the DAC, until it has caught up.
  std::chrono::nanoseconds done_{0};
  std::int64_t adc_frames_ = 0;
  std::int64_t dac_frames_ = 0;
  std::vector<std::int32_t> samples_;
  std::vector<std::int16_t> words_;
};

}  // namespace qelora::simulator
