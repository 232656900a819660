#pragma once

#include <QString>

#include "analysis/syncaverage/settings.h"

namespace qelora::syncaverage {

/// What is being measured, as the windows and files tell of it.
struct Description {
  Settings settings = {};
  frame::ChannelInfo signal = {};
  /// The DC shift of the signal's channel.
  double shift = 0;
  frame::ChannelInfo reference = {};

  /// Whether an accumulation under `earlier` serves this one too.
  bool Continues(const Description& earlier) const;

  /// The level of 0 dB.
  float Reference() const;
  /// That of the averaged period, which may be an integral or a derivative.
  QString Unit() const;
  /// The unit of the orders as files name it.
  QString LevelUnit() const;

  // A conversion and its unit: for a point of the period, and for the level of an order.
  QString ValueFormat() const;
  QString LevelFormat() const;
  // The formats of the period's two read-outs.
  QString AngleReadout() const;
  QString ValueReadout() const;
  /// The format of an order's read-out.
  QString LevelReadout() const;
};

}  // namespace qelora::syncaverage
