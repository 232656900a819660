#pragma once

#include <cstdint>
#include <optional>
#include <vector>

namespace qelora::eventtrigger {

struct Direction {
  /// Clockwise from the Y axis, 0 to 360.
  float azimuth_degrees = 0;
  /// Above the plane of X and Y.
  float elevation_degrees = 0;
};

/// The signal at one sample.
struct Moment {
  /// Seconds since 1970.
  double time_s = 0;
  float amplitude = 0;
  /// Only a vector has one.
  std::optional<Direction> direction = {};
};

/// `values` holds one sample, or those of X, Y and Z.
Moment MomentOf(double time_s, const std::vector<float>& values);

/// The samples of an event, from one short window before its start to its end.
struct EventRecord {
  /// Names the event among all that the program finds.
  std::int64_t number = 0;
  int short_window = 1;
  std::vector<std::vector<float>> components = {};
  /// As the chart shows it: each value stands at the start of its short window.
  std::vector<float> detection = {};
  /// Of the first sample, in seconds since 1970.
  double first_time_s = 0;
  double rate_hz = 1;
};

struct Finding {
  std::size_t index = 0;
  float value = 0;
  Moment moment = {};
};

struct EventAnalysis {
  std::int64_t number = 0;
  /// The largest D, at the largest sample of its short window.
  Finding detector_maximum = {};
  Finding amplitude_maximum = {};
  /// In seconds: that of the band with the largest wavelet coefficient, or -1 when all are zero. A record of 384
  /// samples or fewer has none.
  std::optional<Finding> period = {};
};

/// The record holds at least one sample.
EventAnalysis AnalyseEvent(const EventRecord& record);

}  // namespace qelora::eventtrigger
