#include "recording/writer/track.h"

#include <algorithm>

namespace qelora::writer {

using dataport::Code;
using dataport::SampleAtTime;

Track::Track(const Channel& channel, TimeSpan span, const formats::SignalPair& files)
    : channel_(channel),
      first_(SampleAtTime(span.begin_s, channel.rate_hz)),
      next_(first_),
      end_(SampleAtTime(span.end_s, channel.rate_hz)),
      block_samples_(std::max<std::int64_t>(1, SampleAtTime(BlockSeconds(channel.rate_hz), channel.rate_hz))),
      file_(std::in_place, files.samples_path, OutputFile::Mode::kNew) {
  if (IsComplete()) Close();
}

bool Track::CopyBlock(dataport::CDataportCtrl& port, std::span<float> buffer, bool take_part) {
  if (!file_) return false;
  const std::int64_t wanted = std::min({block_samples_, end_ - next_, std::ssize(buffer)});
  const std::int64_t count = std::min(wanted, port.CurrentSample(channel_.index) - next_);
  if (count <= 0 || (count < wanted && !take_part)) return false;

  const std::span<float> block = buffer.first(count);
  const int code = port.GetSamples(channel_.index, 0, next_ + count, block);
  if (code == Code::kNotConnected || code == Code::kNoServer || !IsStillListed(port)) return false;
  if (code < 0) {
    std::ranges::fill(block, 0.0f);
    lost_samples_ += count;
  }
  file_->Write({reinterpret_cast<const char*>(block.data()), static_cast<qsizetype>(block.size_bytes())});
  next_ += count;
  lag_ticks_ = 0;
  if (IsComplete()) Close();
  return true;
}

bool Track::IsStillListed(const dataport::CDataportCtrl& port) const {
  return port.ChannelId(channel_.index) == channel_.id && port.Frequency(channel_.index) == channel_.rate_hz;
}

}  // namespace qelora::writer
