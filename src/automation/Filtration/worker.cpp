#include "automation/Filtration/worker.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "dsp/convert.h"
#include "dsp/denormals.h"
#include "dsp/statistics.h"

namespace qelora::filtration {

using automation::Reading;

namespace {

/// At most so much later the window tells that a source is back. Until then its filter's gap must not reach that
/// moment.
constexpr double kLatestNewsS = 1;

}  // namespace

void Worker::Lane::StartAt(double time_s) {
  const float rate_hz = plan.source.rate_hz;
  clock =
      automation::BlockClock(IsSlow(rate_hz) ? automation::Step::kTenSeconds : automation::StepFor(rate_hz), time_s);
  chain->Restart();
}

void Worker::Configure(std::span<const FilterPlan> plans) {
  const Hold hold(*this);
  while (lanes_.size() > plans.size()) lanes_.pop_back();
  while (lanes_.size() < plans.size())
    lanes_.push_back({frame::ResultChannel(port(), static_cast<int>(lanes_.size()))});

  for (std::size_t filter = 0; filter < plans.size(); ++filter) {
    Lane& lane = lanes_[filter];
    const FilterPlan& plan = plans[filter];
    const automation::Source before = std::exchange(lane.plan, plan).source;
    plan.source.rate_hz > 0 ? void(lane.output.Describe(plan.output)) : lane.output.KeepLiveDescription();
    const bool has_new_source = plan.source.ref != before.ref;
    const bool ends_gap = lane.chain && before.rate_hz == 0;
    if (!lane.chain || lane.chain->design() != plan.design) {
      lane.chain = std::make_unique<Chain>(plan.design);
    } else if (has_new_source) {
      lane.chain->Restart();
    }
    // Another source of the same rate and time takes over without a gap.
    const double now_s = port().CurrentTime(plan.root_channel);
    if (plan.source.rate_hz != before.rate_hz || lane.clock.IsFarAheadOf(now_s, plan.source.rate_hz) ||
        (has_new_source && lane.clock.IsFarBehind(now_s))) {
      const double gap_end_s = port().CurrentTime(port().IdChanVirt(static_cast<int>(filter)));
      lane.StartAt(ends_gap ? std::clamp(gap_end_s, now_s - kLatestNewsS, now_s) : now_s);
    }
  }
  Resume();
}

void Worker::Rearrange(std::span<const int> order) {
  const Hold hold(*this);
  std::vector<Lane> rearranged;
  for (const int filter : order) {
    Lane& lane = rearranged.emplace_back(std::move(lanes_[filter]));
    lane.output.SetNumber(static_cast<int>(rearranged.size()) - 1);
  }
  lanes_ = std::move(rearranged);
}

void Worker::Restart() {
  const Hold hold(*this);
  for (Lane& lane : lanes_) {
    const double now_s = port().CurrentTime(lane.plan.root_channel);
    if (!lane.clock.IsInStepWith(now_s)) lane.StartAt(now_s);
  }
}

void Worker::SetTime(double time_s) {
  const Hold hold(*this);
  for (Lane& lane : lanes_) lane.StartAt(time_s);
}

Worker::Next Worker::RunPass() {
  const dsp::FlushDenormals flush;
  bool any_served = false;
  Clock::time_point earliest = Clock::time_point::max();
  for (int filter = 0; Lane & lane : lanes_) {
    const int published = filter++;
    if (lane.plan.source.rate_hz == 0) frame::PublishGap(port(), published, port().WorkingTime() - kLatestNewsS);
    if (!lane.plan.source.Follow(port())) {
      earliest = {};
      continue;
    }
    if (!MarkInUse(lane.plan.source.channel)) return Next::kEnd;
    if (const double now_s = SourceTime(lane); lane.clock.NoteSetBack(now_s, lane.plan.source.rate_hz)) {
      lane.StartAt(now_s);
    }
    if (Serve(lane)) {
      any_served = true;
    } else {
      earliest = std::min(earliest, lane.forecast.NoteMissing(lane.clock.EndTime()));
    }
  }
  return any_served ? Next::kAtOnce : WaitUntil(earliest);
}

double Worker::SourceTime(const Lane& lane) const {
  const std::optional<int> upstream = lane.plan.upstream;
  return upstream && *upstream < std::ssize(lanes_) ? lanes_[*upstream].clock.StartTime()
                                                    : port().CurrentTime(lane.plan.source.channel);
}

bool Worker::IsDue(const Lane& lane) const {
  // After a seek another filter's channel still holds what was published before it.
  const std::optional<int> upstream = lane.plan.upstream;
  if (upstream && (*upstream >= std::ssize(lanes_) || lanes_[*upstream].clock.StartTime() < lane.clock.EndTime())) {
    return false;
  }
  return lane.plan.source.HasReached(port(), lane.clock.EndTime());
}

bool Worker::Serve(Lane& lane) {
  if (!IsDue(lane)) return false;
  const automation::Source& source = lane.plan.source;
  const double end_s = lane.clock.EndTime();
  const int count = source.Count(lane.clock);
  const Reading reading = count > 0 ? source.Read(port(), end_s, count, block_) : Reading::kRead;
  if (reading == Reading::kNotYet) return false;
  lane.clock.Advance();
  if (count == 0) return true;

  if (reading == Reading::kRead && dsp::AllFinite(block_)) {
    filtered_.resize(block_.size());
    dsp::Convert(block_, std::span(filtered_));
    lane.chain->ProcessSettled(filtered_);
    dsp::Convert(filtered_, std::span(block_));
  } else {
    lane.chain->Restart();
    if (reading == Reading::kRefused) lane.clock.SkipHalfwayTo(port().CurrentTime(source.channel));
    // What is skipped reads as NaN too, and a long gap is crossed without waiting for the server at each block.
    if (IsDue(lane)) return true;
    std::ranges::fill(block_, std::numeric_limits<float>::quiet_NaN());
  }
  lane.output.Put(end_s, block_);
  return true;
}

}  // namespace qelora::filtration
