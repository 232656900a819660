#pragma once

#include <QString>
#include <array>

#include "analysis/crosslag/correlator.h"
#include "analysis/crosslag/settings.h"
#include "analysis/windows/chart_setup.h"

namespace qelora::crosslag {

/// What is being measured: the settings together with their channels.
struct Description {
  Settings settings = {};
  std::array<frame::ChannelInfo, 2> channels = {};
  /// The DC shift of the first channel.
  double shift = 0;

  /// Of the decade.
  double RateHz() const;
  int Points() const { return settings.length / 2; }
  /// From the first point to one step past the last: milliseconds, or metres in the distance mode.
  analysis::Range Axis() const;
  /// Such as "мВ*мВ".
  QString Unit() const { return channels[0].unit + '*' + channels[1].unit; }
  /// Of a read-out, with the unit.
  QString LevelFormat() const;
  CorrelationPlan Plan() const;

  bool HasSameChannels(const Description& other) const;
  /// Whether a point is the same delay between the same two channels under both.
  bool HasSamePoints(const Description& other) const;
};

}  // namespace qelora::crosslag
