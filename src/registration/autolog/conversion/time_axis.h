#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <span>

namespace qelora::autolog {

using Moment = std::chrono::sys_time<std::chrono::nanoseconds>;

/// The frame with which a second of the recorder's clock began.
struct TimeCode {
  std::int64_t frame = 0;
  std::int32_t time_s = 0;  ///< Since 1970, UTC.
};

/// When the frames of a data file were taken. Frames below 0 are those that the file before it has left over.
class TimeAxis {
 public:
  TimeAxis(Moment start, double rate_hz) : start_(start), rate_hz_(rate_hz) {}
  /// By what most of the codes say, with the start that other codes let expect as one more of them. Empty when no more
  /// than half agree.
  static std::optional<TimeAxis> ByCodes(std::span<const TimeCode> codes, double rate_hz,
                                         std::optional<Moment> expected_start = {});

  Moment At(std::int64_t frame) const;
  /// The frame with which the last whole second up to `frame` begins.
  std::int64_t LastSecondBy(std::int64_t frame) const;

 private:
  Moment start_;
  double rate_hz_;
};

}  // namespace qelora::autolog
