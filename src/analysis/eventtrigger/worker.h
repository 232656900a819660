#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "analysis/eventtrigger/detector.h"
#include "analysis/eventtrigger/event_analysis.h"
#include "analysis/eventtrigger/monitor.h"
#include "analysis/eventtrigger/settings.h"
#include "analysis/eventtrigger/waiting_files.h"
#include "dsp/iir/band.h"

namespace qelora::eventtrigger {

/// The start or the end of an event.
struct EventNotice {
  bool is_start = false;
  Moment moment = {};
  /// Has samples only at the end of an event that the history still holds.
  EventRecord record = {};

  bool HasRecord() const { return !record.components.empty(); }
};

/// The filtered signal around an event.
struct EventSamples {
  std::vector<std::vector<float>> components;
  /// Of the first sample, in seconds since 1970.
  double first_time_s = 0;
};

/// What the charts show.
struct Curves {
  /// For each component and then for D: the samples, or in the monitoring mode the minima and the maxima.
  std::vector<std::vector<std::vector<float>>> charts;
  /// Of the last point, in seconds since 1970.
  double last_time_s = 0;
  /// Whether nothing is left from before the start, nor of the filter's start-up.
  bool are_full = false;
};

struct Results {
  std::vector<EventNotice> events;
  std::vector<EventSamples> files;
  /// Not for every block: a fast channel has more than can be drawn.
  std::optional<Curves> curves;
  /// D of the block's samples, up to the first that is not finite. It lasts until the next call.
  std::span<const float> detection;
};

/// Filters the blocks, runs the detector on them, and copies out all that others need of its history.
class Worker {
 public:
  explicit Worker(const Settings& settings);
  /// The filters point at its rate.
  Worker(const Worker&) = delete;
  Worker& operator=(const Worker&) = delete;

  /// Takes over the monitoring curves of one on the same channels, if it drew them in the same way.
  void ContinueMonitoringOf(Worker& earlier);

  /// Takes a block of each component, which it overwrites. `end` numbers the sample after it, and sample 0 was at
  /// `zero_time_s` since 1970. A gap or a sample that is not finite ends a running event and restarts the detector.
  Results Process(std::span<std::vector<float>> components, std::int64_t end, double zero_time_s);
  /// Ends a running event at the newest sample, and gives the files that still wait, with the samples that there are.
  Results Finish();

  /// How far it has come, in the channel's time.
  double EndSeconds() const { return detector_.end() / double{settings_.rate_hz}; }
  double WarmUpSeconds() const { return detector_.WarmUpLeft() / double{settings_.rate_hz}; }

 private:
  /// Returns how many samples are good.
  int Filter(std::span<std::vector<float>> components);
  void Restart(std::int64_t next_sample, Results& results);
  void BreakOff(Results& results);
  void Announce(const EventEdge& edge, Results& results);
  EventRecord RecordOf(std::int64_t start, std::int64_t end) const;
  void TakeFiles(bool all, std::vector<EventSamples>& files);
  std::vector<std::vector<float>> CopySamples(Stretch stretch) const;
  std::optional<Curves> MonitoredCurves(std::int64_t first);
  std::optional<Curves> HistoryCurves();
  double TimeOf(std::int64_t sample) const { return zero_time_s_ + sample / double{settings_.rate_hz}; }

  const Settings settings_;
  std::vector<dsp::CIirFiltrBand> filters_;
  CDetectorShiftEventtrigger detector_;
  CContainerDTU waiting_files_;
  std::vector<MonitoredCurve> monitored_;
  /// When sample 0 was in the count of `monitored_`, once there are samples.
  std::optional<double> monitored_zero_s_;
  double zero_time_s_ = 0;
  bool needs_restart_ = true;
  std::int64_t shown_end_ = 0;
};

}  // namespace qelora::eventtrigger
