#include "activex/spectrogram/peak_grid.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace qelora::activex {
namespace {

constexpr float kNoLevel = -std::numeric_limits<float>::infinity();

/// Raises each of `peaks` to the value beside it. NaN is passed over.
void RaiseTo(std::span<float> peaks, std::span<const float> values) {
  for (std::size_t i = 0; i < peaks.size(); ++i) peaks[i] = std::max(peaks[i], values[i]);
}

}  // namespace

std::vector<PeakGrid::Range> PeakGrid::CellsOfPixels(const CellWindow& window, int pixels, int cell_count) {
  const auto edge = [&](double pixel) { return window.begin + window.Size() * pixel / pixels; };
  const auto cell = [&](double index) { return static_cast<std::int64_t>(std::clamp<double>(index, 0, cell_count)); };
  std::vector<Range> ranges(pixels);
  for (int pixel = 0; pixel < pixels; ++pixel) {
    // The cells whose middles lie in the pixel, or else the cell in which the pixel's middle lies.
    ranges[pixel] = {cell(std::ceil(edge(pixel) - 0.5)), cell(std::ceil(edge(pixel + 1) - 0.5))};
    if (ranges[pixel].begin == ranges[pixel].end) {
      const std::int64_t under = cell(std::min<double>(edge(pixel + 0.5), cell_count - 1));
      ranges[pixel] = {under, under + 1};
    }
  }
  return ranges;
}

void PeakGrid::Lay(const CellWindow& columns, const CellWindow& rows, QSize size) {
  size = size.expandedTo({1, 1});
  std::vector<Range> columns_of_pixel = CellsOfPixels(columns, size.width(), ring_.Columns());
  if (columns_of_pixel != columns_of_pixel_) {
    columns_of_pixel_ = std::move(columns_of_pixel);
    ++columns_laid_;
    bands_.clear();
  }
  rows_of_line_ = CellsOfPixels(rows, size.height(), ring_.Rows());
  rows_per_band_ = std::max(1, static_cast<int>(rows.Size() / size.height()));
  bands_.resize(static_cast<std::size_t>(rows.Size() / rows_per_band_) + 3);
}

std::int64_t PeakGrid::BandOf(std::int64_t row) const {
  return ring_.SerialOf(static_cast<int>(row)) / rows_per_band_;
}

PeakGrid::Range PeakGrid::BandsOfLine(int line) const {
  // A band belongs to the line in which it starts; a line in which none starts repeats the one before.
  const Range rows = rows_of_line_[line];
  const std::int64_t last = BandOf(rows.end - 1);
  const std::int64_t first = line == 0 ? BandOf(rows.begin) : BandOf(rows_of_line_[line - 1].end - 1) + 1;
  return {std::min(first, last), last + 1};
}

PeakGrid::Range PeakGrid::RowsOfBands(Range bands) const {
  const std::int64_t origin = ring_.SerialOf(0);
  return {std::max(bands.begin * rows_per_band_ - origin, rows_of_line_.front().begin),
          std::min(bands.end * rows_per_band_ - origin, rows_of_line_.back().end)};
}

PeakGrid::Range PeakGrid::SerialsOfLine(int line) const {
  const Range rows = RowsOfBands(BandsOfLine(line));
  return {ring_.SerialOf(static_cast<int>(rows.begin)), ring_.SerialOf(static_cast<int>(rows.end))};
}

std::span<const float> PeakGrid::Line(int line) {
  const Range bands = BandsOfLine(line);
  if (bands.end - bands.begin == 1) return BandPeaks(bands.begin);

  line_.clear();
  for (std::int64_t number = bands.begin; number < bands.end; ++number) {
    const std::span<const float> peaks = BandPeaks(number);
    if (line_.empty()) line_.assign(peaks.begin(), peaks.end());
    if (!peaks.empty()) RaiseTo(line_, peaks);
  }
  return line_;
}

std::span<const float> PeakGrid::BandPeaks(std::int64_t number) {
  const Range rows = RowsOfBands({number, number + 1});
  const Range serials{ring_.SerialOf(rows.begin), ring_.SerialOf(rows.end)};
  Band& band = bands_[number % bands_.size()];
  if (band.serials != serials) {
    band.serials = serials;
    Reduce(rows, band.peaks);
  }
  return band.peaks;
}

void PeakGrid::Reduce(Range rows, std::vector<float>& peaks) {
  peaks.clear();
  const auto is_blank = [this](std::int64_t row) {
    return std::ranges::all_of(ring_.Row(static_cast<int>(row)), [](float cell) { return std::isnan(cell); });
  };
  while (rows.begin < rows.end && is_blank(rows.begin)) ++rows.begin;
  if (rows.begin == rows.end) return;

  const std::int64_t first_column = columns_of_pixel_.front().begin;
  column_peaks_.assign(columns_of_pixel_.back().end - first_column, kNoLevel);
  for (std::int64_t row = rows.begin; row < rows.end; ++row) {
    const std::span<const float> cells = ring_.Row(static_cast<int>(row));
    if (!cells.empty()) RaiseTo(column_peaks_, cells.subspan(first_column));
  }
  for (const auto [begin, end] : columns_of_pixel_) {
    peaks.push_back(std::ranges::max(std::span(column_peaks_).subspan(begin - first_column, end - begin)));
  }
}

QPoint PeakGrid::PeakCell(int pixel, int line) const {
  const Range columns = columns_of_pixel_[std::clamp<int>(pixel, 0, columns_of_pixel_.size() - 1)];
  const Range rows = RowsOfBands(BandsOfLine(std::clamp<int>(line, 0, rows_of_line_.size() - 1)));
  QPoint peak_cell(columns.begin, rows.begin);
  float peak = kNoLevel;
  for (int row = rows.begin; row < rows.end; ++row) {
    const std::span<const float> cells = ring_.Row(row);
    for (int column = columns.begin; column < columns.end && !cells.empty(); ++column) {
      if (cells[column] > peak) {
        peak = cells[column];
        peak_cell = {column, row};
      }
    }
  }
  return peak_cell;
}

}  // namespace qelora::activex
