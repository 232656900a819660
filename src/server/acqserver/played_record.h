#pragma once

#include <QFile>
#include <QString>
#include <optional>
#include <vector>

#include "formats/signal_samples.h"
#include "server/acqserver/rings/channel_table.h"

namespace qelora::acqserver {

/// A record folder that is open for playback. While it lives, the block's `FileChan` records describe its channels.
class PlayedRecord {
 public:
  /// Reads the headers, opens the files and sets time zero to the record's start.
  PlayedRecord(const QString& folder, ServerInfoS& info);
  ~PlayedRecord();

  /// One for each header, playable or not; a single blank one for a folder without headers.
  const std::vector<Channel>& Channels() const { return channels_; }

  /// Whether the folder has a header at all.
  bool HasHeaders() const { return !files_.empty(); }

  /// The length of the longest channel.
  double DurationS() const;

  /// Appends the channel's samples between two times to its rings. False when the file ends before, after what it has
  /// left; a channel that cannot be played is passed over.
  bool Play(int channel, double from_s, double to_s, ChannelRings& rings);

  /// Passes on the same share of the recorded NMEA text as the times are of the first channel.
  void PlayGpsText(double from_s, double to_s);

 private:
  struct File {
    std::optional<formats::SampleFile> samples;
    formats::SampleCoding coding;
    double full_scale = 1;  ///< What the level is a fraction of, in the channel's unit.
  };

  void NoteLevel(const File& file, std::span<const float> values, ChannelRings& rings) const;

  ServerInfoS& info_;
  std::vector<Channel> channels_;
  std::vector<File> files_;
  QFile gps_log_;
  std::vector<float> piece_;
};

}  // namespace qelora::acqserver
