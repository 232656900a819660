#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>

#include "formats/signal_folder.h"
#include "recording/writer/order.h"
#include "recording/writer/sample_writer.h"

namespace qelora::writer {

/// The stretch of the server's time that a record holds.
struct TimeSpan {
  double begin_s = 0;
  double end_s = 0;
};

/// How much of a channel is copied at a time.
constexpr double BlockSeconds(float rate_hz) {
  return rate_hz >= 10 ? 0.1 : 1.0;
}

/// One channel on its way from the server's ring into its sample file. Positions are whole samples, so that records
/// whose spans meet join exactly at any rate.
class Track {
 public:
  /// Creates the sample file.
  Track(const dataport::CDataportCtrl& port, const Channel& channel, TimeSpan span, const formats::SignalPair& files);

  /// Hands `disk` the next block if the server has it, or with `take_part` as much of it as is there. A block that the
  /// server refuses becomes zeros; `before_zeros` is called before any are written. False when nothing was copied.
  bool CopyBlock(dataport::CDataportCtrl& port, SampleWriter& disk, std::span<float> buffer, bool take_part,
                 const std::function<void()>& before_zeros);

  /// Ends a tick, and returns for how many in a row nothing has been copied.
  int CountLag() { return lag_ticks_++; }

  /// Leaves the file as far as it has got.
  void Close() { file_.reset(); }

  bool IsCopying() const { return file_ != nullptr; }
  /// Also after the last block, until that is written.
  bool IsOpen() const { return !open_file_.expired(); }
  bool IsComplete() const { return next_ == end_; }
  double RecordedSeconds() const { return dataport::TimeOfSample(next_ - first_, channel_.rate_hz); }
  /// How many samples are zeros in place of data.
  std::int64_t LostSamples() const { return lost_samples_; }
  /// How many samples were skipped or repeated to keep to the server's corrections of the channel's time.
  std::int64_t SlippedSamples() const { return slipped_samples_; }
  /// Whether the channel's time has leapt, as when its module starts again. The samples then join in the file.
  bool TimeHasLeapt() const { return time_has_leapt_; }
  const Channel& channel() const { return channel_; }
  const QString& Name() const { return channel_.name; }

 private:
  /// The list may change a moment before the news of it arrives.
  bool IsStillListed(const dataport::CDataportCtrl& port) const;
  /// The server moves a channel's time by giving all that is in its ring new positions.
  void FollowTime(std::int64_t ring_origin);

  Channel channel_;
  std::int64_t ring_origin_;
  std::int64_t first_;
  std::int64_t next_;
  std::int64_t end_;
  std::int64_t block_samples_;
  std::int64_t lost_samples_ = 0;
  std::int64_t slipped_samples_ = 0;
  bool time_has_leapt_ = false;
  int lag_ticks_ = 0;
  std::shared_ptr<OutputFile> file_;
  std::weak_ptr<OutputFile> open_file_;
};

}  // namespace qelora::writer
