#pragma once

#include <QStringList>
#include <functional>
#include <vector>

#include "recording/writer/track.h"

namespace qelora::writer {

/// For so long a channel may give nothing. One that samples more rarely gets the time of two samples.
inline constexpr double kMostLagSeconds = 90;

/// One folder being recorded. Whatever copies or closes throws `FileError`, and leaves what is written.
class Record {
 public:
  /// Is told, in words for the user, of whatever the record will lack.
  using Warn = std::function<void(const QString&)>;

  /// Creates the files of those channels that the server still has.
  Record(dataport::CDataportCtrl& port, SampleWriter& disk, const QString& folder, const std::vector<Channel>& channels,
         TimeSpan span, Warn warn);

  /// Copies the blocks that are due, but no more than a few of each channel. Gives up a channel of which nothing has
  /// come for more than `most_lag_ticks` calls, which stand for `kMostLagSeconds`.
  void Tick(int most_lag_ticks);

  /// In a long record or series the modules' clocks drift apart. Lets each file end where its channel's clock is now.
  void FollowClocks();

  /// Lets the next record of a series begin where the files of this one end.
  void HandOnLags(std::vector<Channel>& channels) const;

  /// Copies all that the server has by now, before a stop, and tells what is missing at the end.
  void CatchUp();

  /// Appends NMEA text. A failure is only a warning: the samples matter more.
  void LogGps(const QString& text);

  /// Closes the files, when all is written, and tells of the gaps in them.
  void Close();

  /// Ends within two seconds, for another record to take over with these channels. Tells of those that it will lack.
  void HandOver(const std::vector<Channel>& continued);
  bool IsHandedOver() const { return is_handed_over_; }

  /// Otherwise the channels have begun anew, and it gets no more of them.
  bool IsOfPresentTimeZero() const { return port_.TimeZeros() == time_zeros_; }

  bool IsOpen() const;
  bool HasCompleteTrack() const;
  /// Of the channel that has got furthest.
  double RecordedSeconds() const;
  const QString& Folder() const { return folder_; }
  TimeSpan Span() const { return span_; }
  const QStringList& Files() const { return files_; }

 private:
  struct Found;
  std::vector<Found> FindAgain(const std::vector<Channel>& channels) const;
  /// Tells where data are missing, and of which channels: once for each pause, which all of them share.
  void WarnOfGaps() const;
  void WarnOfMissingEnds() const;
  /// Round after round, so that no channel is overwritten while another catches up.
  void CopyRounds(int most_rounds, bool take_parts);
  bool CopyBlock(Track& track, bool take_part);
  std::vector<Channel> Channels() const;

  dataport::CDataportCtrl& port_;
  SampleWriter& disk_;
  QString folder_;
  TimeSpan span_;
  Warn warn_;
  std::uint32_t time_zeros_ = port_.TimeZeros();
  std::vector<Track> tracks_;
  std::vector<float> buffer_;
  QStringList files_;
  bool is_handed_over_ = false;
  bool warned_of_loss_ = false;
  bool warned_of_gps_ = false;
};

}  // namespace qelora::writer
