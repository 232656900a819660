#pragma once

#include <QIODevice>
#include <functional>
#include <vector>

#include "registration/autolog/conversion/channel_header.h"
#include "registration/autolog/conversion/time_axis.h"
#include "registration/autolog/conversion/time_code_strings.h"

namespace qelora::autolog {

/// The samples of a data file: all from its present position on.
template <typename Sample>
class SampleSource {
 public:
  explicit SampleSource(QIODevice& file) : file_(file), offset_(file.pos()), count_((file.size() - offset_) / kBytes) {}

  std::int64_t Count() const { return count_; }

  /// As many as there are up to `count`. Valid until the next read. Empty when the file cannot be read.
  std::span<const Sample> Read(std::int64_t first, std::int64_t count) {
    count = std::min(count, count_ - first);
    buffer_.resize(count);
    const bool is_read = file_.seek(offset_ + first * kBytes) &&
                         file_.read(reinterpret_cast<char*>(buffer_.data()), count * kBytes) == count * kBytes;
    return std::span(buffer_).first(is_read ? count : 0);
  }

 private:
  static constexpr std::int64_t kBytes = sizeof(Sample);

  QIODevice& file_;
  std::int64_t offset_;
  std::int64_t count_;
  std::vector<Sample> buffer_;
};

/// Takes a run of one channel's values, which begins at `frame` of the data file. False ends the conversion.
using SampleSink = std::function<bool(int channel, std::int64_t frame, std::span<const float> values)>;

/// Converts 16-bit samples, also those of an incomplete last frame. False when the file or the sink failed.
bool ConvertNarrowSamples(SampleSource<std::int16_t> source, std::span<const ChannelScale> scales,
                          const SampleSink& sink);

/// Converts the whole frames of 32-bit words, appends their time codes to `codes`, and moves these into the lowest bit
/// of the values, after what `strings` has left of the part before. False when the file or the sink failed.
bool ConvertWideSamples(SampleSource<std::int32_t> source, std::span<const ChannelScale> scales,
                        std::vector<TimeCode>& codes, TimeCodeStrings& strings, const SampleSink& sink);

}  // namespace qelora::autolog
