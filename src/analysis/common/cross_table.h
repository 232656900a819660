#pragma once

#include <QString>
#include <span>

#include "analysis/common/cross_spectrum.h"
#include "frame/channel_list.h"

namespace qelora::analysis {

/// What the result file of a cross analyser holds. See docs/formats/cross-table.md.
struct CrossTable {
  QString title;
  QString comment;
  const frame::ChannelInfo& first_channel;
  const frame::ChannelInfo& second_channel;
  /// The unit of the cross spectrum.
  QString unit;
  /// The unit of `modulus`, where it has another.
  QString modulus_unit = unit;
  /// The frequency range that the header names.
  double from_hz;
  double to_hz;

  /// These three have one entry for each row. The modulus is written as the program shows it.
  std::span<const double> frequencies_hz;
  std::span<const float> modulus;
  const CrossSpectrum& spectrum;
  /// What integration or differentiation adds to the units of the auto spectra.
  QString auto_suffix = {};
};

/// Replaces the file. False when it could not be written.
[[nodiscard]] bool WriteCrossTable(const QString& path, const CrossTable& table);

}  // namespace qelora::analysis
