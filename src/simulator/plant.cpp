#include "simulator/plant.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace qelora::simulator {
namespace {

/// A sample lies between two frames, which may both belong to the call before.
constexpr std::size_t kKeptFrames = 2;
constexpr double kMostRestFramesAtOnce = 2048;

}  // namespace

bool NeedsPlant(const Loop& loop) {
  return loop.source.kind != LoopSource::Kind::kOutput || !loop.filter.empty();
}

Plant::Plant(const Loop& loop, const SignalContext& context, std::int64_t sample)
    : source_(loop.source),
      sections_(loop.filter),
      filters_(sections_.begin(), sections_.end()),
      delay_s_(loop.delay_s) {
  Restart(context);
  next_frame_ = static_cast<std::int64_t>(static_cast<double>(sample) * (rate_hz_ / context.rate_hz));
}

bool Plant::Follow(const Loop& loop) {
  if (loop.source != source_ || loop.filter != sections_) return false;
  delay_s_ = loop.delay_s;
  SizeDelay();
  return true;
}

void Plant::Restart(const SignalContext& context) {
  rate_hz_ = HasOutputAsSource() ? context.dac_rate_hz : context.rate_hz;
  for (SectionFilter& filter : filters_) filter.SetRate(rate_hz_);
  SizeDelay();
  next_frame_ = 0;
}

std::span<const double> Plant::Respond(const SignalContext& context, std::int64_t first, std::size_t count) {
  const double frames_per_sample = HasOutputAsSource() ? context.DacFramesPerSample() : 1;
  const auto frame_at = [&](std::size_t index) {
    return static_cast<double>(first + static_cast<std::int64_t>(index)) * frames_per_sample - delay_fraction_;
  };
  const auto end = std::max(next_frame_, static_cast<std::int64_t>(std::ceil(frame_at(count - 1))) + 1);
  const std::span<double> fresh = NewFrames(end - next_frame_);
  if (HasOutputAsSource()) {
    const OutputLine& output = context.outputs[source_.number];
    std::int64_t frame = next_frame_ - context.dac_latency_frames;
    for (double& volts : fresh) volts = output.Played(frame++);
  } else {
    std::ranges::fill(fresh, PortVolts(context.port));
  }
  Pass(fresh);
  next_frame_ = end;

  const auto oldest_frame = static_cast<double>(end - std::ssize(frames_));
  response_.resize(count);
  for (std::size_t index = 0; index < count; ++index) {
    const double place = std::max(frame_at(index) - oldest_frame, 0.0);
    const auto before = static_cast<std::int64_t>(place);
    const double fraction = place - static_cast<double>(before);
    response_[index] = frames_[before];
    if (fraction > 0) response_[index] += fraction * (frames_[before + 1] - frames_[before]);
  }
  return response_;
}

void Plant::Rest(const SignalContext& context, double seconds) {
  for (rest_frames_due_ += seconds * rate_hz_; rest_frames_due_ >= 1;) {
    const auto fresh = NewFrames(static_cast<std::size_t>(std::min(rest_frames_due_, kMostRestFramesAtOnce)));
    std::ranges::fill(fresh, HasOutputAsSource() ? 0 : PortVolts(context.port));
    Pass(fresh);
    rest_frames_due_ -= static_cast<double>(fresh.size());
  }
}

double Plant::PortVolts(const PortLevels& port) const {
  return source_.kind == LoopSource::Kind::kPwm ? port.pwm[source_.number] : port.lines >> source_.number & 1;
}

void Plant::SizeDelay() {
  const double delay_frames = delay_s_ * rate_hz_;
  whole_delay_frames_ = static_cast<std::int64_t>(delay_frames);
  delay_fraction_ = delay_frames - static_cast<double>(whole_delay_frames_);
  if (whole_delay_frames_ < std::ssize(delayed_)) return;

  // With the oldest frame first, the ring can grow at its end. What it had forgotten is taken to be like that frame.
  std::rotate(delayed_.begin(), delayed_.begin() + delayed_count_ % std::ssize(delayed_), delayed_.end());
  delayed_count_ = std::ssize(delayed_);
  const double oldest = delayed_.front();
  delayed_.resize(std::bit_ceil(static_cast<std::uint64_t>(whole_delay_frames_) + 1), oldest);
}

std::span<double> Plant::NewFrames(std::size_t count) {
  frames_.erase(frames_.begin(), frames_.end() - kKeptFrames);
  frames_.resize(kKeptFrames + count);
  return std::span(frames_).last(count);
}

void Plant::Pass(std::span<double> frames) {
  const std::int64_t mask = std::ssize(delayed_) - 1;
  for (double& volts : frames) {
    delayed_[delayed_count_ & mask] = volts;
    volts = delayed_[(delayed_count_++ - whole_delay_frames_) & mask];
  }
  for (SectionFilter& filter : filters_) filter.Filter(frames);
}

}  // namespace qelora::simulator
