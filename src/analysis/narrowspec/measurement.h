#pragma once

#include "analysis/common/curve_holder.h"
#include "analysis/common/frequency_curve.h"
#include "analysis/common/level_scale.h"
#include "analysis/common/units.h"
#include "analysis/narrowspec/settings.h"
#include "analysis/narrowspec/spectrum.h"
#include "frame/block_reader.h"

namespace qelora::narrowspec {

/// All that decides the spectrum's values: what the settings come to on their channel. While it stays the same the
/// measurement goes on, whatever else changes.
struct Measurement {
  frame::SignalRef signal = {};
  SpectrumPlan spectrum = {};
  analysis::Unit unit = {};
  analysis::YScale y_scale = analysis::YScale::kDecibel;
  /// The channel's smallest step, which sets the floors of the decibel curves.
  float min_level = 0;
  bool median_filter = false;

  bool InDecibels() const { return y_scale == analysis::YScale::kDecibel; }
  analysis::LevelScale SpectrumScale() const;
  analysis::LevelScale AverageScale() const;

  bool operator==(const Measurement&) const = default;
};

/// The blocks to read.
frame::ReadPlan PlanReading(const Settings& settings, const frame::ChannelInfo& channel);

/// `blocks` is what the reader made of `PlanReading`.
Measurement PlanMeasurement(const Settings& settings, const frame::ChannelInfo& channel,
                            const frame::BlockShape& blocks, const analysis::Correction& correction);

analysis::HoldPlan PlanHolding(const Settings& settings);

}  // namespace qelora::narrowspec
