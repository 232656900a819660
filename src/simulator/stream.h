#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <vector>

#include "qxadc/device_info.h"
#include "simulator/front_end.h"
#include "simulator/time_code_source.h"

namespace qelora::simulator {

/// One run of a module's converters: moves frames between the front end and the rings by their count, so that it does
/// not matter when, or how often, it is asked to. Its channels and rates are those of the block at its start.
class Stream {
 public:
  /// How far the DAC position runs ahead of the output, as behind a FIFO.
  static constexpr std::chrono::milliseconds kDacLead{20};

  /// Keeps the positions in `block`, and follows its gains, its attenuators and a stop of the DAC. `start` is the
  /// moment of frame 0 by the monotonic clock.
  Stream(qxadc::DeviceInfoBlock& block, FrontEnd& front_end, std::int16_t* adc_ring, const std::int16_t* dac_ring,
         std::chrono::nanoseconds start, std::optional<TimeCodeSource> time_codes);

  /// Does what is due `elapsed` after frame 0. After a long stall it does a part of a ring at once and then catches up
  /// at twice real time, so that a reader can follow.
  void Advance(std::chrono::nanoseconds elapsed);

 private:
  void TakeDacFrames(std::int64_t end);
  void MakeAdcFrames(std::int64_t end);
  void WriteAdcSamples();

  qxadc::DeviceInfoBlock& block_;
  FrontEnd& front_end_;
  std::int16_t* const adc_ring_;
  const std::int16_t* const dac_ring_;
  std::optional<TimeCodeSource> time_codes_;
  std::vector<FrontEnd::Channel> inputs_;
  const std::vector<int> outputs_;
  const std::chrono::nanoseconds longest_advance_;

  std::chrono::nanoseconds last_call_{0};
  std::chrono::nanoseconds done_{0};
  std::int64_t adc_frames_ = 0;
  std::int64_t dac_frames_ = 0;
  std::vector<std::int32_t> samples_;
};

}  // namespace qelora::simulator
