#include "recording/writer/track.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

namespace qelora::writer {

using dataport::Code;
using dataport::ReadCode;
using dataport::SampleAtTime;

Track::Track(dataport::CDataportCtrl& port, const Channel& channel, TimeSpan span, const formats::SignalPair& files)
    : channel_(channel),
      cursor_(port, channel.index, channel.ref),
      end_s_(span.end_s),
      first_(SampleAtTime(span.begin_s - channel.lag_s, channel.rate_hz)),
      next_(first_),
      end_(EndWithLag(channel.lag_s)),
      block_samples_(std::max<std::int64_t>(1, SampleAtTime(BlockSeconds(channel.rate_hz), channel.rate_hz))),
      file_(std::make_shared<OutputFile>(files.samples_path, OutputFile::Mode::kNew)),
      open_file_(file_) {
  if (IsComplete()) Close();
}

bool Track::CopyBlock(dataport::CDataportCtrl& port, SampleWriter& disk, std::span<float> buffer, bool take_part,
                      const Host& host) {
  if (!file_ || !Follow(port)) return false;
  const std::int64_t wanted = std::min({block_samples_, end_ - next_, std::ssize(buffer)});
  const std::int64_t count = std::min(wanted, port.CurrentSample(cursor_.index()) - next_);
  if (count <= 0 || (count < wanted && !take_part)) return false;

  std::span<float> block = buffer.first(count);
  int code = cursor_.Read(0, next_ + count, block);
  if (code == ReadCode::kNotWrittenYet || code == Code::kNotConnected || code == Code::kNoServer) return false;
  if (code < 0) {
    host.before_loss();
    std::ranges::fill(block, std::numeric_limits<float>::quiet_NaN());
  }
  if (next_ < others_end_) {
    std::ranges::fill(block.first(std::min(count, others_end_ - next_)), std::numeric_limits<float>::quiet_NaN());
    code = ReadCode::kHasNan;
  }
  next_ += count;
  if (code != Code::kOk) {
    if (channel_.drift_s > 0) {
      block = ShortenGap(block, host.drift_at(dataport::TimeOfSample(next_, channel_.rate_hz) + channel_.drift_s));
    }
    NoteGaps(block);
  }
  disk.Write(file_, block);
  if (IsComplete()) Close();
  return true;
}

bool Track::Follow(dataport::CDataportCtrl& port) {
  if (!cursor_.FollowItself()) return false;
  channel_.index = cursor_.index();
  // A program names its results after the input that it measures.
  const bool has_name = !channel_.from_program || port.Commentary(channel_.index) == channel_.name;
  const bool is_same = has_name && cursor_.RateHz() == channel_.rate_hz &&
                       frame::ChannelScale::Of(port, channel_.index) == channel_.scale;
  if (!cursor_.IsInPlace()) return false;  // The list has just shifted.
  // What came meanwhile is of another signal.
  if (std::exchange(is_other_, !is_same) && is_same) others_end_ = port.CurrentSample(channel_.index);
  return is_same;
}

void Track::EndAt(double end_s) {
  end_s_ = end_s;
  end_ = std::max(next_, EndWithLag(channel_.lag_s));
  if (IsComplete()) Close();
}

void Track::SetLag(double lag_s) {
  if (!IsCopying() || EndWithLag(lag_s) <= next_) return;
  channel_.lag_s = lag_s;
  end_ = EndWithLag(lag_s);
}

int Track::CountLag(dataport::CDataportCtrl& port) {
  const std::int64_t reached = cursor_.IsInPlace() ? port.CurrentSample(cursor_.index()) : reached_;
  if (std::exchange(reached_, reached) != reached) lag_ticks_ = 0;
  return lag_ticks_++;
}

std::span<float> Track::ShortenGap(std::span<float> block, double drift_s) {
  const std::int64_t surplus = SampleAtTime(std::max(channel_.drift_s - drift_s, 0.0), channel_.rate_hz);
  const auto gap = std::ranges::find_if(block, [](float value) { return std::isnan(value); });
  const std::int64_t room = std::find_if_not(gap, block.end(), [](float value) { return std::isnan(value); }) - gap;
  const std::int64_t left_out = std::min(surplus, room);
  std::shift_left(gap, block.end(), left_out);
  first_ += left_out;
  channel_.drift_s -= dataport::TimeOfSample(left_out, channel_.rate_hz);
  return block.first(block.size() - left_out);
}

void Track::NoteGaps(std::span<const float> block) {
  constexpr double kLeastSignalS = 0.1;  // Between two gaps; a channel without any signal must not fill the memory.
  for (std::int64_t sample = next_ - first_ - std::ssize(block); const float value : block) {
    if (std::isnan(value)) {
      const bool goes_on =
          !gaps_.empty() && dataport::TimeOfSample(sample - gaps_.back().end, channel_.rate_hz) < kLeastSignalS;
      if (!goes_on) gaps_.push_back({sample, sample});
      gaps_.back().end = sample + 1;
    }
    ++sample;
  }
}

}  // namespace qelora::writer
