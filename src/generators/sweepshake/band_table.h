#pragma once

#include <QStringList>
#include <optional>
#include <vector>

#include "generators/sweepshake/profile.h"

/// The bands as the editor's table has them: row 2k is point k, and row 2k - 1 the interval before it.
namespace qelora::sweepshake {

enum BandColumn {
  kNumberColumn,
  kFrequencyColumn,
  kAccelerationColumn,
  kVelocityColumn,
  kDisplacementColumn,
  kLawColumn,
  kDurationColumn,
  kHiddenColumn,
  kSpeedColumn,
  kFirstLimitColumn,  ///< and the next three, as in `kLimitsFromTop`
};

std::vector<QStringList> BandRows(const Bands& bands);

/// Seconds, or with their unit minutes or hours. Empty for any other text.
std::optional<double> ParseDuration(const QString& text);

/// Takes what the user has typed into a cell. A value out of range becomes the nearest that is allowed, and the reason
/// is returned. A text that is no number changes nothing.
QString EditBandCell(Bands& bands, int row, int column, const QString& text, const shaker::SHAKERINFO& shaker);
/// Of the interval in that row; any other row is left alone.
void SetIntervalLaw(Bands& bands, int row, bool is_logarithmic);

/// The first call makes a whole interval.
void AddBand(Bands& bands);
/// Halves the interval at or before the row. Without a row (-1), or at the last one, it adds a band.
void InsertBand(Bands& bands, int row);
/// The point at or before the row, or without one the last. A single point does not remain.
void DeleteBand(Bands& bands, int row);

}  // namespace qelora::sweepshake
