#include "analysis/eventtrigger/worker.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "dsp/denormals.h"
#include "dsp/statistics.h"

namespace qelora::eventtrigger {
namespace {

constexpr double kShortestShowingSeconds = 0.1;

std::vector<float> Copy(std::span<const float> values) {
  return {values.begin(), values.end()};
}

}  // namespace

Worker::Worker(const Settings& settings)
    : settings_(settings),
      filters_(settings.components),
      detector_({.components = settings.components,
                 .history = settings.history,
                 .block = settings.block,
                 .short_window = settings.short_samples,
                 .long_window = settings.long_samples,
                 .threshold = settings.threshold}) {
  for (dsp::CIirFiltrBand& filter : filters_) filter.SetSampleFreq(&settings_.rate_hz);
  if (!settings.monitoring) return;
  monitored_.assign(settings.components, MonitoredCurve(settings.history, settings.compression, {0, 0}));
  monitored_.push_back(MonitoredCurve(settings.history, settings.compression, {1, 0}));
}

void Worker::ContinueMonitoringOf(Worker& earlier) {
  const Settings& before = earlier.settings_;
  if (monitored_.size() == earlier.monitored_.size() && settings_.rate_hz == before.rate_hz &&
      settings_.compression == before.compression) {
    monitored_.swap(earlier.monitored_);
    monitored_zero_s_ = earlier.monitored_zero_s_;
  }
}

Results Worker::Process(std::span<std::vector<float>> components, std::int64_t end, double zero_time_s) {
  const dsp::FlushDenormals flush;
  Results results;
  const std::int64_t first = end - std::ssize(components.front());
  if (needs_restart_ || first != detector_.end()) {
    Restart(first, results);
    // From rest, a constant in the signal would pass for its greatest event.
    for (int c = 0; c < settings_.components; ++c) {
      if (const double level = dsp::Mean(components[c]); std::isfinite(level)) filters_[c].BeginAt(level);
    }
  }
  zero_time_s_ = zero_time_s;

  for (const EventEdge& edge : detector_.ProcessBlock(components, Filter(components))) Announce(edge, results);
  TakeFiles(false, results.files);
  results.detection = detector_.Detection(first, detector_.end());
  results.curves = settings_.monitoring ? MonitoredCurves(first) : HistoryCurves();
  if (detector_.end() != end) BreakOff(results);
  return results;
}

Results Worker::Finish() {
  Results results;
  BreakOff(results);
  return results;
}

int Worker::Filter(std::span<std::vector<float>> components) {
  std::ptrdiff_t good = std::ssize(components.front());
  for (int c = 0; c < settings_.components; ++c) {
    std::vector<float>& samples = components[c];
    filters_[c].FilterInPlace(samples);
    if (dsp::AllFinite(samples)) continue;
    good =
        std::min(good, std::ranges::find_if_not(samples, [](float x) { return std::isfinite(x); }) - samples.begin());
  }
  return static_cast<int>(good);
}

void Worker::Restart(std::int64_t next_sample, Results& results) {
  BreakOff(results);
  for (dsp::CIirFiltrBand& filter : filters_) filter.SetBand(settings_.band.low_hz, settings_.band.high_hz);
  detector_.Reset(next_sample);
  shown_end_ = next_sample;
  needs_restart_ = false;
}

void Worker::BreakOff(Results& results) {
  if (const std::optional<EventEdge> edge = detector_.Interrupt()) Announce(*edge, results);
  TakeFiles(true, results.files);
  needs_restart_ = true;
}

void Worker::Announce(const EventEdge& edge, Results& results) {
  const std::int64_t sample = edge.end.value_or(edge.start);
  std::vector<float> values;
  for (int c = 0; c < settings_.components; ++c) values.push_back(detector_.Samples(c, sample, sample + 1).front());
  results.events.push_back(
      {!edge.end, MomentOf(TimeOf(sample), values), edge.end ? RecordOf(edge.start, *edge.end) : EventRecord()});
  if (edge.end && settings_.saves_events) waiting_files_.Add(StretchToSave(edge.start, *edge.end, settings_.history));
}

EventRecord Worker::RecordOf(std::int64_t start, std::int64_t end) const {
  const std::int64_t from = start - settings_.short_samples;
  if (from < detector_.oldest()) return {};
  EventRecord record{.short_window = settings_.short_samples,
                     .components = CopySamples({from, end}),
                     .detection = Copy(detector_.Detection(start, end + 1)),
                     .first_time_s = TimeOf(from),
                     .rate_hz = settings_.rate_hz};
  record.detection.resize(end - from);
  return record;
}

void Worker::TakeFiles(bool all, std::vector<EventSamples>& files) {
  for (const Stretch& stretch : waiting_files_.TakeDue(detector_, all)) {
    files.push_back({CopySamples(stretch), TimeOf(stretch.from)});
  }
}

std::vector<std::vector<float>> Worker::CopySamples(Stretch stretch) const {
  std::vector<std::vector<float>> copies;
  for (int c = 0; c < settings_.components; ++c) copies.push_back(Copy(detector_.Samples(c, stretch.from, stretch.to)));
  return copies;
}

std::optional<Curves> Worker::MonitoredCurves(std::int64_t first) {
  const std::int64_t end = detector_.end();
  const double earlier_zero_s = std::exchange(monitored_zero_s_, zero_time_s_).value_or(zero_time_s_);
  if (first != monitored_.front().Next()) {
    // After a record or a timed start they are counted anew.
    const std::int64_t zero = std::llround((zero_time_s_ - earlier_zero_s) * settings_.rate_hz);
    for (MonitoredCurve& curve : monitored_) curve.CountFrom(zero);
  }
  for (int c = 0; c < settings_.components; ++c) monitored_[c].Add(first, detector_.Samples(c, first, end));
  if (!monitored_.back().Add(first, detector_.Detection(first, end))) return std::nullopt;

  Curves curves{{}, TimeOf(monitored_.back().End() - 1)};
  for (const MonitoredCurve& curve : monitored_) curves.charts.push_back({Copy(curve.Minima()), Copy(curve.Maxima())});
  return curves;
}

std::optional<Curves> Worker::HistoryCurves() {
  const std::int64_t end = detector_.end();
  if (end - shown_end_ < kShortestShowingSeconds * settings_.rate_hz) return std::nullopt;
  shown_end_ = end;

  Curves curves{{}, TimeOf(end - 1), detector_.first() + settings_.history <= detector_.oldest()};
  for (std::vector<float>& samples : CopySamples({detector_.oldest(), end})) {
    curves.charts.emplace_back().push_back(std::move(samples));
  }
  // Each value of D stands at the start of its short window, so the newest one fills the curve's end.
  std::vector<float> detection = Copy(detector_.Detection(detector_.oldest() + settings_.short_samples, end));
  detection.resize(settings_.history, float{detection.back()});
  curves.charts.emplace_back().push_back(std::move(detection));
  return curves;
}

}  // namespace qelora::eventtrigger
