#include "graphs/multiscope/sweep_reader.h"

#include <algorithm>
#include <cmath>

namespace qelora::multiscope {

using dataport::ChannelCursor;
using dataport::ChannelKind;
using dataport::ReadCode;
using dataport::SampleAtTime;
using dataport::TimeOfSample;

namespace {

/// A sweep ends at most a second and a period ahead of its channels, give or take what a publisher writes anew.
constexpr double kLongestLeadS = 3;

}  // namespace

SweepReader::SweepReader(dataport::CDataportCtrl& port, Handler handler)
    : CCustomThreadDataport(port), handler_(std::move(handler)) {}

SweepReader::~SweepReader() {
  Stop();
}

void SweepReader::Start(const SweepPlan& plan, bool anew) {
  const Hold hold(*this);
  if (anew || plan.sources != plan_.sources) {
    next_end_.reset();
    hold_off_.Release();
  }
  pulse_time_s_ = 0;
  if (plan.sources != plan_.sources) NoteLoss(false);
  if (!plan.trigger) hold_off_.Release();
  plan_ = plan;
  lead_ = {.rate_hz = plan.sources.full_rate_hz};
  cursors_.clear();
  for (std::size_t window = 0; window < plan.indexes.size(); ++window) {
    cursors_.emplace_back(port(), plan.indexes[window], plan.sources.channels[window]);
  }
  Resume();
}

void SweepReader::SetTime(double end_s) {
  const Hold hold(*this);
  next_end_ = SampleAtTime(end_s, plan_.sources.full_rate_hz);
  pulse_time_s_ = end_s;
}

void SweepReader::BeginAnew() {
  next_end_.reset();
  pulse_time_s_ = 0;
}

SweepReader::Next SweepReader::RunPass() {
  const Sources& sources = plan_.sources;
  const bool is_current = FollowChannels();
  for (const ChannelCursor& cursor : cursors_) {
    if (!MarkInUse(cursor.index())) return Next::kEnd;
  }
  const std::optional<double> now_s = is_current ? CommonTime() : std::nullopt;
  if (!now_s || *now_s < 0) return Next::kAfterPollInterval;
  if (sources.pulses) {
    if (*now_s > pulse_time_s_) ReadPulses();
    return Next::kAfterPollInterval;
  }

  if (!next_end_) next_end_ = SampleAtTime(std::floor(*now_s) + 1, sources.full_rate_hz);
  const double end_s = TimeOfSample(*next_end_, sources.full_rate_hz);
  const double behind_s = *now_s - end_s;
  if (behind_s < -kLongestLeadS) {  // The channels' time has been set back.
    next_end_.reset();
    return Next::kAfterPollInterval;
  }
  if (behind_s < 0) return WaitUntil(forecast_.NoteMissing(end_s));
  const std::int64_t step = frame::WholeSamples(sources.period_s * sources.full_rate_hz);
  const int result = RunCycle(*next_end_);
  if (result == ReadCode::kNotWrittenYet) return Next::kAfterPollInterval;
  const bool is_overtaken = result == ReadCode::kOverwritten;
  NoteLoss(is_overtaken && cursors_.size() > 1);
  const std::int64_t steps_due = SampleAtTime(behind_s, sources.full_rate_hz) / step;
  *next_end_ += step * (is_overtaken ? std::max<std::int64_t>(steps_due, 1) : 1);
  return Next::kAtOnce;
}

bool SweepReader::FollowChannels() {
  for (ChannelCursor& cursor : cursors_) cursor.Follow();
  lead_.Follow(port(), cursors_);
  return lead_.rate_hz == plan_.sources.full_rate_hz;
}

bool SweepReader::IsRead(int window) const {
  const int channel = cursors_[window].index();
  return !port().IsAway(channel) && (port().Kind(channel) == ChannelKind::kPulse) == plan_.sources.pulses &&
         cursors_[window].IsInPlace();
}

std::optional<double> SweepReader::CommonTime() const {
  const Sources& sources = plan_.sources;
  std::optional<double> common_s;
  for (int window = 0; window < std::ssize(cursors_); ++window) {
    if (!IsRead(window)) continue;
    const int channel = cursors_[window].index();
    const double reached_s = sources.pulses ? port().CurrentTime(channel)
                                            : port().CurrentTime(channel, lead_.clock, sources.decade) -
                                                  frame::ReadAheadTime(port(), channel, lead_, sources.decade);
    common_s = std::min(common_s.value_or(HUGE_VAL), reached_s);
  }
  return common_s;
}

void SweepReader::ReadPulses() {
  graphs::Sweep sweep = EmptySweep();
  for (int window = 0; window < std::ssize(sweep.traces); ++window) {
    const int channel = cursors_[window].index();
    double time_s = 0;
    int size = 0;
    int record = 0;
    if (!IsRead(window) || port().GetInfLast(channel, &time_s, &size, &record) < 0) continue;
    pulse_time_s_ = std::max(pulse_time_s_, time_s);
    QList<float>& samples = sweep.traces[window].samples;
    samples.resize(std::clamp(size, 0, server::kRingSizes[0]));
    if (port().GetPulse(channel, record, samples) < 0) samples.clear();
  }
  sweep.end_s = pulse_time_s_;
  handler_(std::move(sweep));
}

int SweepReader::RunCycle(std::int64_t end) {
  std::optional<std::size_t> crossing;
  if (plan_.trigger && IsRead(plan_.trigger->window)) {
    if (const int result = ReadForTrigger(end); result < 0) return result;
    crossing = FindCrossing(searched_, level_, plan_.trigger->slope);
  }
  if (!hold_off_.Shows(crossing.has_value(), plan_.sources.period_s)) return dataport::Code::kOk;
  if (crossing)
    end -= std::ssize(std::span(searched_).subspan(*crossing)) * server::kDecadeFactors[plan_.sources.decade];

  graphs::Sweep sweep = EmptySweep();
  sweep.end_s = TimeOfSample(end, plan_.sources.full_rate_hz);
  for (int window = 0; window < std::ssize(sweep.traces); ++window) {
    if (!IsRead(window)) continue;
    QList<float>& samples = sweep.traces[window].samples;
    samples.resize(plan_.base.length);
    if (const int result = ReadWindow(window, end, samples); result < 0) return result;
  }
  handler_(std::move(sweep));
  return dataport::Code::kOk;
}

int SweepReader::ReadForTrigger(std::int64_t end) {
  const std::int64_t factor = server::kDecadeFactors[plan_.sources.decade];
  end -= plan_.trigger->after * factor;
  // No block can end before time zero, and there is nothing to search.
  const std::int64_t there = end / factor - (factor > 1 ? server::kDecadeLagSamples : 0);
  searched_.resize(std::max<std::int64_t>(std::min<std::int64_t>(plan_.trigger->searched, there), 0));
  return searched_.empty() ? int{dataport::Code::kOk} : ReadWindow(plan_.trigger->window, end, searched_);
}

int SweepReader::ReadWindow(int window, std::int64_t end, std::span<float> samples) {
  const Sources& sources = plan_.sources;
  return cursors_[window].Checked(frame::ReadAligned(port(), cursors_[window].index(), lead_, sources.decade,
                                                     TimeOfSample(end, sources.full_rate_hz), samples));
}

graphs::Sweep SweepReader::EmptySweep() const {
  return {.rate_hz = plan_.base.rate_hz, .traces = std::vector<graphs::Trace>(cursors_.size())};
}

}  // namespace qelora::multiscope
