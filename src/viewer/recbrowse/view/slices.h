#pragma once

#include <QString>
#include <vector>

#include "activex/spectrogram/spectrogram_view.h"

/// Curves cut from a spectrogram.
namespace qelora::recbrowse {

struct Slice {
  QString heading;
  formats::SpectrogramAxis along;
  formats::SpectrogramAxis level;
  std::vector<double> coordinates;
  std::vector<double> levels;
};

/// The cursor's column over time, and the cursor's row over X.
Slice SliceAtX(const activex::SpectrogramView& view);
Slice SliceAtY(const activex::SpectrogramView& view);

/// The mean of the columns in view over time, and that of the rows in view over X.
Slice AverageOverX(const activex::SpectrogramView& view);
Slice AverageOverY(const activex::SpectrogramView& view);

/// As a .dtu table of two columns. False when that failed.
[[nodiscard]] bool WriteSlice(const QString& path, const Slice& slice);

/// The folder that the installation's myconf.mrs names, or else that of the results.
QString SliceFolder();

}  // namespace qelora::recbrowse
