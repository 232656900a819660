#pragma once

#include <QString>
#include <span>
#include <vector>

#include "frame/channel_list.h"
#include "server/dataport/dataport.h"

namespace qelora::writer {

/// A channel as the server listed it at one moment.
struct Channel {
  int index = 0;
  dataport::ChannelRef ref;
  float rate_hz = 0;
  QString name;
  bool from_program = false;
  bool is_stand_in = false;  ///< Of the record that is being played, or the server's demonstration.
  bool is_away = false;      ///< Its module is gone, the input is switched off, or `is_cut_off`.
  bool is_cut_off = false;   ///< Another computer's, to which the line is broken. It may soon be back, unannounced.
  frame::ChannelScale scale = {};
  /// By how many seconds its own time is behind the record's: see `MeasureLags`.
  double lag_s = 0;
  /// The part of it that its module's clock has lost since all modules were last started together.
  double drift_s = 0;
};

std::vector<Channel> ReadChannels(const dataport::CDataportCtrl& port);

/// Gives the channels that are still listed their present indexes.
void FollowPlaces(dataport::CDataportCtrl& port, std::span<Channel> channels);

/// Gets ready to read many fast channels, so that the first lap of their rings takes no longer than the later ones.
void TouchRings(const dataport::CDataportCtrl& port, std::span<const Channel> channels);

/// The size of the sample files.
double RecordBytes(std::span<const Channel> channels, double duration_s);

/// What the user wants recorded.
struct Order {
  std::vector<Channel> channels;
  double duration_s = 0;
  double preamble_s = 0;
  bool continuous = false;
};

}  // namespace qelora::writer
