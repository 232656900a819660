#pragma once

#include <cstdint>

namespace qelora::eventtrigger {

inline constexpr float kLowestRateHz = 100;
inline constexpr float kHighestRateHz = 1'000'000;
inline constexpr int kLongestHistory = 20'000;
inline constexpr float kLowestThreshold = 1.5;
inline constexpr float kHighestThreshold = 60;
/// The long window is at least so many short ones.
inline constexpr float kLeastWindowRatio = 10;

constexpr bool IsUsableRate(float rate_hz) {
  return rate_hz >= kLowestRateHz && rate_hz <= kHighestRateHz;
}

struct Band {
  float low_hz = 0;
  float high_hz = 0;
};

struct Windows {
  float short_s = 0;
  float long_s = 0;
};

/// Which edge of the band has been changed. It stops at the other one.
enum class EditedEdge { kBoth, kLow, kHigh };

/// What the band, the windows and the compression may be at one usable rate. Any request, also NaN, gives valid values.
class CConfineParamEventtrigger {
 public:
  explicit CConfineParamEventtrigger(float rate_hz) : rate_hz_(rate_hz) {}

  float LowestEdgeHz() const { return ClampEdge(0); }
  Band ClampBand(Band wanted, EditedEdge edited = EditedEdge::kBoth) const;

  Windows ShortestWindows() const;
  Windows LongestWindows() const;
  /// A short window that is not the shorter one puts both in the geometric middle of their ranges.
  Windows ClampWindows(Windows wanted) const;
  /// Whole samples. A time that misses a whole number only by rounding counts as that number.
  std::int32_t SamplesIn(float seconds) const;

  /// A monitoring point lasts about a second at least.
  std::int32_t ClampCompression(double wanted) const;

 private:
  float ClampEdge(float edge_hz) const;

  float rate_hz_;
};

}  // namespace qelora::eventtrigger
