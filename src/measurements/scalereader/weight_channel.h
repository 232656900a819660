#pragma once

#include <cstdint>

#include "frame/result_channel.h"

namespace qelora::scalereader {

inline constexpr char kGrams[] = "г";

/// The weight as a virtual channel. The server's first channel lends it its clock, rate and reference.
class WeightChannel {
 public:
  /// Describes the channel.
  explicit WeightChannel(dataport::CDataportCtrl& port);

  /// Fills the seconds that have ended since the last call with this weight.
  void Publish(float grams);

 private:
  void Describe();
  /// Whether the first channel is another one, and in place.
  bool IsLent() const;

  dataport::CDataportCtrl& port_;
  frame::ResultChannel channel_;
  float rate_hz_ = 0;
  /// In samples; negative until the first block.
  std::int64_t next_end_ = -1;
};

}  // namespace qelora::scalereader
