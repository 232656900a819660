#pragma once

#include <QString>
#include <array>
#include <optional>
#include <vector>

/// Spectrogram files, .gru and .grn: see docs/formats/spectrogram.md.
namespace qelora::formats {

/// The most cells that a spectrogram holds, in a control or in a file.
inline constexpr int kMaxSpectrogramCells = 10'000'000;

inline constexpr int kSpectrogramCommentLines = 8;

struct SpectrogramAxis {
  QString caption;
  QString unit;

  bool operator==(const SpectrogramAxis&) const = default;
};

struct SpectrogramAxes {
  SpectrogramAxis x;
  SpectrogramAxis time;
  SpectrogramAxis level;

  bool operator==(const SpectrogramAxes&) const = default;
};

struct Spectrogram {
  std::array<QString, kSpectrogramCommentLines> comments;
  SpectrogramAxes axes;
  QString readout_format;  ///< Prints X, time and level.
  double x_first = 0;
  double x_last = 0;
  std::vector<float> x_table;  ///< The X of every column, or empty when they are evenly spaced.
  double row_step_s = 1;
  double level_low = 0;  ///< The level at the bottom of the colour scale.
  double level_span = 1;
  int columns = 1;
  std::vector<float> cells;  ///< Whole rows, the oldest first.

  bool operator==(const Spectrogram&) const = default;
};

/// Creates or replaces the file. False when it could not be written whole, or would be refused on reading; an earlier
/// file is then untouched.
[[nodiscard]] bool WriteSpectrogram(const QString& path, const Spectrogram& spectrogram);

/// Empty for a file that is missing, foreign, cut short or inconsistent.
std::optional<Spectrogram> ReadSpectrogram(const QString& path);

}  // namespace qelora::formats
