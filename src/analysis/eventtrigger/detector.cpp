#include "analysis/eventtrigger/detector.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace qelora::eventtrigger {
namespace {

/// Only a D above 1.25 prolongs an event.
constexpr float kEndFactor = 0.8f;
/// Stands for a negative D, which three quiet components can give.
constexpr float kInPlaceOfNegative = 0.001f;
/// A signal that follows near silence must not make D infinite: its event would never end.
constexpr double kLargestRatio = 1e30;

/// The sums of |x| over the last `sums.size()` windows that `samples` holds. Each is the tail of one stretch plus the
/// head of the next, so nothing is ever subtracted, and a loud past leaves no rounding residue in a quiet present.
void SlidingSums(std::span<const float> samples, std::size_t window, std::span<double> sums) {
  samples = samples.last(sums.size() + window - 1);
  for (std::size_t first = 0; first < sums.size(); first += window) {
    const std::size_t count = std::min(window, sums.size() - first);
    double tail = 0;
    for (std::size_t i = window; i-- > 0;) {
      tail += std::abs(samples[first + i]);
      if (i < count) sums[first + i] = tail;
    }
    double head = 0;
    for (std::size_t i = 1; i < count; ++i) {
      head += std::abs(samples[first + window + i - 1]);
      sums[first + i] += head;
    }
  }
}

}  // namespace

CDetectorShiftEventtrigger::CDetectorShiftEventtrigger(const DetectorPlan& plan)
    : plan_(plan),
      samples_(plan.components,
               CShiftBuffer(std::max(plan.history, plan.block + plan.short_window + plan.long_window))),
      detection_(plan.history),
      short_sums_(plan.block),
      long_sums_(plan.block) {}

void CDetectorShiftEventtrigger::Reset(std::int64_t next_sample) {
  for (CShiftBuffer& samples : samples_) samples.Clear();
  detection_.Clear();
  first_ = end_ = next_sample;
  event_start_.reset();
}

std::vector<EventEdge> CDetectorShiftEventtrigger::ProcessBlock(std::span<const std::vector<float>> components,
                                                                int count) {
  const std::span<float> detection = detection_.Shift(count);
  std::ranges::fill(detection, 0);
  for (int c = 0; c < plan_.components; ++c) {
    std::copy_n(components[c].begin(), count, samples_[c].Shift(count).begin());
    AddRatios(samples_[c], detection);
  }

  std::vector<EventEdge> edges;
  for (float& value : detection) {
    value -= static_cast<float>(plan_.components - 1);
    if (const std::optional<EventEdge> edge = Judge(value, end_++)) edges.push_back(*edge);
  }
  return edges;
}

std::optional<EventEdge> CDetectorShiftEventtrigger::Interrupt() {
  if (!event_start_) return std::nullopt;
  return EventEdge{*std::exchange(event_start_, std::nullopt), end_ - 1};
}

int CDetectorShiftEventtrigger::WarmUpLeft() const {
  return static_cast<int>(std::max<std::int64_t>(first_ + plan_.short_window + plan_.long_window - end_, 0));
}

std::span<const float> CDetectorShiftEventtrigger::Samples(int component, std::int64_t from, std::int64_t to) const {
  return samples_[component].Values().last(end_ - from).first(to - from);
}

std::span<const float> CDetectorShiftEventtrigger::Detection(std::int64_t from, std::int64_t to) const {
  return detection_.Values().last(end_ - from).first(to - from);
}

void CDetectorShiftEventtrigger::AddRatios(const CShiftBuffer& samples, std::span<float> detection) {
  const std::span<const float> values = samples.Values();
  const std::size_t count = detection.size();
  SlidingSums(values, plan_.short_window, std::span(short_sums_).first(count));
  SlidingSums(values.first(values.size() - plan_.short_window + 1), plan_.long_window,
              std::span(long_sums_).first(count));

  const double scale = static_cast<double>(plan_.long_window) / plan_.short_window;
  const std::size_t warming = WarmUpLeft();
  for (std::size_t i = 0; i < count; ++i) {
    const bool is_known = i >= warming && long_sums_[i] != 0;
    detection[i] += static_cast<float>(is_known ? std::min(scale * short_sums_[i] / long_sums_[i], kLargestRatio) : 1);
  }
}

std::optional<EventEdge> CDetectorShiftEventtrigger::Judge(float detection, std::int64_t sample) {
  if (!event_start_) {
    if (detection <= plan_.threshold) return std::nullopt;
    event_start_ = sample;
    log_sum_ = 0;
    return EventEdge{sample};
  }
  log_sum_ += std::log(kEndFactor * (detection >= 0 ? detection : kInPlaceOfNegative));
  if (log_sum_ >= 0) return std::nullopt;
  return EventEdge{*std::exchange(event_start_, std::nullopt), sample};
}

}  // namespace qelora::eventtrigger
