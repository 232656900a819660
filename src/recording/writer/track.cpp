#include "recording/writer/track.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "server/shared/server_info.h"

namespace qelora::writer {
namespace {

/// Above a time code's correction of drift, and below the pause in which modules start again.
constexpr double kLeastLeapSeconds = 0.05;

/// The position of the first sample that the channel's ring was given.
std::int64_t RingOrigin(const dataport::CDataportCtrl& port, const Channel& channel) {
  return port.PointAllInfo().PhysChan[channel.index].StartCount;
}

}  // namespace

using dataport::Code;
using dataport::SampleAtTime;

Track::Track(const dataport::CDataportCtrl& port, const Channel& channel, TimeSpan span,
             const formats::SignalPair& files)
    : channel_(channel),
      ring_origin_(RingOrigin(port, channel)),
      first_(SampleAtTime(span.begin_s, channel.rate_hz)),
      next_(first_),
      end_(SampleAtTime(span.end_s, channel.rate_hz)),
      block_samples_(std::max<std::int64_t>(1, SampleAtTime(BlockSeconds(channel.rate_hz), channel.rate_hz))),
      file_(std::make_shared<OutputFile>(files.samples_path, OutputFile::Mode::kNew)),
      open_file_(file_) {
  if (IsComplete()) Close();
}

bool Track::CopyBlock(dataport::CDataportCtrl& port, SampleWriter& disk, std::span<float> buffer, bool take_part,
                      const std::function<void()>& before_zeros) {
  if (!file_) return false;
  if (const std::int64_t origin = RingOrigin(port, channel_); origin != ring_origin_ && IsStillListed(port)) {
    FollowTime(origin);
  }
  const std::int64_t wanted = std::min({block_samples_, end_ - next_, std::ssize(buffer)});
  const std::int64_t count = std::min(wanted, port.CurrentSample(channel_.index) - next_);
  if (count <= 0 || (count < wanted && !take_part)) return false;

  const std::span<float> block = buffer.first(count);
  const int code = port.GetSamples(channel_.index, 0, next_ + count, block);
  if (code == Code::kNotConnected || code == Code::kNoServer || !IsStillListed(port)) return false;
  if (RingOrigin(port, channel_) != ring_origin_) return false;
  if (code < 0) std::ranges::fill(block, 0.0f);
  // What lies before the channel's first sample is read as zeros.
  const std::int64_t zeros = code < 0 ? count : std::clamp<std::int64_t>(ring_origin_ - next_, 0, count);
  if (zeros > 0) before_zeros();
  lost_samples_ += zeros;
  disk.Write(file_, block);
  next_ += count;
  lag_ticks_ = 0;
  if (IsComplete()) Close();
  return true;
}

void Track::FollowTime(std::int64_t ring_origin) {
  const std::int64_t shift = ring_origin - std::exchange(ring_origin_, ring_origin);
  if (dataport::TimeOfSample(std::abs(shift), channel_.rate_hz) < kLeastLeapSeconds) {
    slipped_samples_ += std::abs(shift);
    return;
  }
  time_has_leapt_ = true;
  for (std::int64_t* position : {&first_, &next_, &end_}) *position += shift;
}

bool Track::IsStillListed(const dataport::CDataportCtrl& port) const {
  return port.ChannelId(channel_.index) == channel_.id && port.Frequency(channel_.index) == channel_.rate_hz;
}

}  // namespace qelora::writer
