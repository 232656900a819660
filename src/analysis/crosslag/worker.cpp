#include "analysis/crosslag/worker.h"

#include <algorithm>
#include <cmath>

#include "dsp/statistics.h"
#include "frame/aligned_read.h"
#include "frame/decade_position.h"

namespace qelora::crosslag {

Worker::Worker(dataport::CDataportCtrl& port, const CorrelationPlan& plan, int decade, double averaging_s)
    : port_(port), plan_(plan), decade_(decade), averaging_s_(averaging_s), correlator_(plan) {
  histories_.fill(std::vector<float>(plan.length));
}

frame::ReadPlan Worker::ReadingOf(const std::array<std::int32_t, 2>& channels) const {
  // Long blocks overlap so widely that one a second will do, if both rings have room for such steps.
  const bool is_long = plan_.length / 4 > plan_.rate_hz && averaging_s_ >= 1;
  const bool has_room = std::ranges::all_of(channels, [&](int channel) {
    constexpr double kFewestSeconds = 3;
    return frame::AlignedRingSeconds(port_.Frequency(channel), port_.Frequency(channels[0]), decade_) >= kFewestSeconds;
  });
  const double step_s = is_long && has_room ? 1 : 0.1;
  return {.channels = {channels[0], channels[1]},
          .step_s = step_s,
          .length = static_cast<int>(std::min<double>(std::ceil(step_s * plan_.rate_hz), plan_.length)),
          .decade = decade_,
          .start = frame::StartRule::kPastSecond,
          .accept = frame::Accept::kWithoutNan};
}

void Worker::Replan(const CorrelationPlan& plan) {
  if (plan == plan_) return;
  plan_ = plan;
  correlator_.emplace(plan);
  BeginAverage();
}

std::optional<Estimate> Worker::Process(const frame::Block& block) {
  const std::int64_t end = frame::EndInDecade(block, decade_);
  const std::int64_t fresh = std::min<std::int64_t>(end - end_.value_or(0), plan_.length);
  const bool joins = end_ && block.continues && fresh >= 0 && fresh <= block.shape.length;
  end_ = end;
  if (joins) {
    Append(block, fresh);
  } else {
    Refill(block);
    BeginAverage();
  }
  if (filled_ < histories_[0].size()) return std::nullopt;

  if (!joins || fresh > 0) correlator_->Add(histories_[0], histories_[1]);
  elapsed_s_ += block.shape.step_s;
  if (elapsed_s_ + block.shape.step_s / 2 < averaging_s_ || correlator_->Count() == 0) return std::nullopt;
  Estimate estimate{correlator_->TakeAverage(), block.end_s};
  BeginAverage();
  return estimate;
}

void Worker::BeginAverage() {
  if (correlator_->Count() > 0) correlator_->Clear();
  elapsed_s_ = 0;
}

void Worker::Append(const frame::Block& block, std::size_t count) {
  for (const int side : {0, 1}) {
    const auto kept_end = std::shift_left(histories_[side].begin(), histories_[side].end(), count);
    std::ranges::copy(std::span(block.samples[side]).last(count), kept_end);
  }
  filled_ = std::min(filled_ + count, histories_[0].size());
}

void Worker::Refill(const frame::Block& block) {
  const auto [first, second] = std::pair(block.channels[0], block.channels[1]);
  const double start_s = std::max({port_.OriginTime(first), port_.OriginTime(second), block.scale_start_s});
  const double recorded_s = block.end_s - start_s;
  const double behind_s = std::max(port_.CurrentTime(first) - block.end_s, 0.0);
  const double reach = std::min({static_cast<double>(plan_.length),
                                 recorded_s * plan_.rate_hz - (decade_ > 0 ? server::kDecadeLagSamples : 0),
                                 server::kReadableRingShare * server::kRingSizes[decade_] - behind_s * plan_.rate_hz});

  // A faster second channel lets the rings reach less far.
  filled_ = static_cast<std::size_t>(std::max(reach, 0.0));
  while (filled_ > 0 && !ReadFromRings(block, filled_)) filled_ /= 2;
  for (const std::vector<float>& history : histories_) {
    filled_ = std::min(filled_, dsp::AfterLastGap(history).size());
  }
}

bool Worker::ReadFromRings(const frame::Block& block, std::size_t count) {
  return std::ranges::all_of(std::array{0, 1}, [&](int side) {
    const std::span<float> newest = std::span(histories_[side]).last(count);
    const int result = frame::ReadAligned(port_, block.channels[side], block.channels[0], decade_, block.end_s, newest);
    return result == 0 || result == dataport::ReadCode::kHasNan;
  });
}

}  // namespace qelora::crosslag
