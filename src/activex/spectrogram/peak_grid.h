#pragma once

#include <QPoint>
#include <QSize>
#include <cstdint>
#include <span>
#include <vector>

#include "activex/spectrogram/cell_axis.h"
#include "activex/spectrogram/cell_ring.h"

namespace qelora::activex {

/// The cells in view, brought to the resolution of a picture: each pixel takes the largest of its cells, so a tone one
/// cell wide or a click one row long never falls between pixels.
///
/// Rows are reduced in bands that are tied to the rows' serial numbers and so scroll with them. After a new row only
/// the band at either end of the view is reduced again: a frame costs by its pixels, not by the cells held.
class PeakGrid {
 public:
  /// Indexes from `begin` up to, but without, `end`.
  struct Range {
    std::int64_t begin = 0;
    std::int64_t end = 0;
    bool operator==(const Range&) const = default;
  };

  explicit PeakGrid(const CellRing& ring) : ring_(ring) {}

  /// Lays `size` pixels (columns across, rows down) over the windows. Call it before each frame.
  void Lay(const CellWindow& columns, const CellWindow& rows, QSize size);

  /// A line of pixels, line 0 being the oldest; empty where no row is written, or only NaN. Valid until the next call.
  std::span<const float> Line(int line);

  /// The serial numbers of a line's rows. As long as `ColumnsLaid` stays, those of equal rows are equal lines.
  Range SerialsOfLine(int line) const;
  /// Counts the changes of what the columns of pixels show.
  int ColumnsLaid() const { return columns_laid_; }

  /// Column and row of the largest cell in a pixel.
  QPoint PeakCell(int pixel, int line) const;

 private:
  struct Band {
    Range serials;  ///< The rows that `peaks` was made from.
    std::vector<float> peaks;
  };

  static std::vector<Range> CellsOfPixels(const CellWindow& window, int pixels, int cell_count);
  std::int64_t BandOf(std::int64_t row) const;
  Range BandsOfLine(int line) const;
  Range RowsOfBands(Range bands) const;
  std::span<const float> BandPeaks(std::int64_t number);
  void Reduce(Range rows, std::vector<float>& peaks);

  const CellRing& ring_;
  std::vector<Range> columns_of_pixel_;
  int columns_laid_ = 0;
  std::vector<Range> rows_of_line_;
  int rows_per_band_ = 1;
  std::vector<Band> bands_;
  std::vector<float> column_peaks_;
  std::vector<float> line_;
};

}  // namespace qelora::activex
