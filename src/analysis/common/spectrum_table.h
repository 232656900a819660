#pragma once

#include <QString>
#include <span>

#include "analysis/common/curve_holder.h"
#include "formats/dtu_writer.h"

namespace qelora::analysis {

/// A spectrum and its extra curves as the table of a result file. Each curve has a value for every frequency, or is
/// empty and then has no column.
struct SpectrumTable {
  std::span<const double> frequencies_hz;
  std::span<const float> levels;
  const HeldCurves& held;
  std::span<const float> norm;
  QString unit;
  QString frequency_format = "%g";
  QString level_format = "%g";
};

/// Adds the line of captions, the line of units and the rows.
void AddSpectrumTable(formats::DtuWriter& file, const SpectrumTable& table);

}  // namespace qelora::analysis
