#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <vector>

#include "formats/signal_folder.h"
#include "recording/writer/order.h"
#include "recording/writer/sample_writer.h"
#include "server/dataport/channel_cursor.h"

namespace qelora::writer {

/// The stretch of time that a record holds, by the clock of its leading input.
struct TimeSpan {
  double begin_s = 0;
  double end_s = 0;
};

/// How much of a channel is copied at a time.
constexpr double BlockSeconds(float rate_hz) {
  return rate_hz >= 10 ? 0.1 : 1.0;
}

/// One channel on its way from the server's ring into its sample file. Positions are whole samples, so that records
/// whose spans meet join exactly at any rate. What is missing is NaN, and so each sample lies at its own time.
class Track {
 public:
  /// Samples from `begin` to just before `end`, counted from the file's first.
  struct Gap {
    std::int64_t begin;
    std::int64_t end;
  };

  /// Creates the sample file.
  Track(dataport::CDataportCtrl& port, const Channel& channel, TimeSpan span, const formats::SignalPair& files);

  /// What a track asks of its record.
  struct Host {
    /// Is called before NaN is written for what the server's ring has overwritten.
    std::function<void()> before_loss;
    /// `Channel::drift_s` at a moment of the record's time.
    std::function<double(double at_s)> drift_at;
  };

  /// Hands `disk` the next block if the server has it, or with `take_part` as much of it as is there. False when
  /// nothing was copied.
  bool CopyBlock(dataport::CDataportCtrl& port, SampleWriter& disk, std::span<float> buffer, bool take_part,
                 const Host& host);

  /// Whether the channel is listed, and its samples are what the file's header says.
  bool Follow(dataport::CDataportCtrl& port);

  /// Ends the file at another time, or where it has got if that is later.
  void EndAt(double end_s);

  /// Moves the file's end with the channel's clock, unless that has been passed.
  void SetLag(double lag_s);

  /// Ends a tick, and returns for how many in a row the channel has stood still.
  int CountLag(dataport::CDataportCtrl& port);

  /// Leaves the file as far as it has got.
  void Close() { file_.reset(); }

  bool IsCopying() const { return file_ != nullptr; }
  /// Also after the last block, until that is written.
  bool IsOpen() const { return !open_file_.expired(); }
  bool IsComplete() const { return next_ == end_; }
  double RecordedSeconds() const { return dataport::TimeOfSample(next_ - first_, channel_.rate_hz); }
  /// Where the file holds NaN. Gaps that lie close together are one.
  const std::vector<Gap>& Gaps() const { return gaps_; }
  const Channel& channel() const { return channel_; }
  const QString& Name() const { return channel_.name; }

 private:
  std::int64_t EndWithLag(double lag_s) const { return dataport::SampleAtTime(end_s_ - lag_s, channel_.rate_hz); }
  /// A new start of all modules gives a slow one back what it had lost, by which the gap before it is too long in the
  /// server's ring. Leaves that out, so that the file has the samples after it at their time.
  std::span<float> ShortenGap(std::span<float> block, double drift_s);
  void NoteGaps(std::span<const float> block);

  Channel channel_;
  dataport::ChannelCursor cursor_;
  bool is_other_ = false;        ///< The channel is not what the header says.
  std::int64_t others_end_ = 0;  ///< Up to there it was not, and the file has a gap.
  double end_s_;
  std::int64_t first_;
  std::int64_t next_;
  std::int64_t end_;
  std::int64_t block_samples_;
  std::vector<Gap> gaps_;
  std::int64_t reached_ = 0;
  int lag_ticks_ = 0;
  std::shared_ptr<OutputFile> file_;
  std::weak_ptr<OutputFile> open_file_;
};

}  // namespace qelora::writer
