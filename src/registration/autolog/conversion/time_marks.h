#pragma once

#include <QIODevice>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace qelora::autolog {

/// The samples of a data file: all from its present position on.
template <typename Sample>
class SampleSource {
 public:
  explicit SampleSource(QIODevice& file) : file_(file), offset_(file.pos()), count_((file.size() - offset_) / kBytes) {}

  std::int64_t Count() const { return count_; }

  /// Valid until the next read. Empty when the file cannot be read.
  std::span<const Sample> Read(std::int64_t first, std::int64_t count) {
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

/// A time code as a signal file carries it: a string in the lowest bits of `kMarkFrames` frames.
struct TimeCodeMark {
  std::int64_t frame = 0;
  std::uint64_t bits = 0;  ///< The first frame's is the lowest; those beyond are 0.
};
inline constexpr int kMarkFrames = 100;

/// Finds the marks of a file from front to back. A word with the start bit is a mark when a packet follows within a
/// second. No word is tried as a packet twice, however many carry that bit.
class MarkFinder {
 public:
  MarkFinder(SampleSource<std::int32_t> source, int channels, int rate_hz);

  /// Appends the marks among `words`, which begin at word `first` of the file and follow those of the last call.
  void ExtractTimeCodes(std::span<const std::int32_t> words, std::int64_t first, std::vector<TimeCodeMark>& marks);

 private:
  struct Packet {
    std::int64_t word;
    std::uint64_t bits;
  };

  /// Makes `packet_` the first one from word `from` on, unless there is none that ends by word `end`.
  void SeekPacket(std::int64_t from, std::int64_t end);

  SampleSource<std::int32_t> source_;
  const int channels_;
  const std::int64_t window_words_;
  std::int64_t next_word_ = 0;
  std::optional<Packet> packet_;
  /// The words that have been read ahead but not tried as a packet yet, and the place of the first.
  std::span<const std::int32_t> untried_;
  std::int64_t first_untried_ = 0;
};

}  // namespace qelora::autolog
