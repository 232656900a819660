#pragma once

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <limits>
#include <optional>
#include <span>

/// Pictures and histories of results have one row for each step of time. What is missing between two results is blank.
namespace qelora::analysis {

/// A row of these values is blank.
inline constexpr float kBlankRow[] = {std::numeric_limits<float>::quiet_NaN()};

/// How a result is laid into a history.
struct RowPlace {
  /// Blank rows before it.
  int blank = 0;
  /// Rows that it fills.
  int rows = 1;
};

/// Keeps the time of a history's newest row true, whatever is missing and however long a result took.
class RowClock {
 public:
  explicit RowClock(double step_s = 1) : step_s_(step_s) {}

  /// The place of a result that was measured from `end_s - span_s` to `end_s`. Each has at least one row.
  RowPlace Take(double end_s, double span_s) {
    constexpr double kMostRows = 1e6;
    constexpr double kRoundingSlack = 1e-6;
    // Time goes back when playback seeks.
    if (!newest_s_ || end_s < *newest_s_ - step_s_) newest_s_ = end_s - span_s;
    const double rows = std::clamp(std::round((end_s - *newest_s_) / step_s_), 1.0, kMostRows);
    const double missing = std::ceil((end_s - span_s - *newest_s_) / step_s_ - 0.5 - kRoundingSlack);
    const double blank = std::clamp(missing, 0.0, rows - 1);
    *newest_s_ += rows * step_s_;
    return {static_cast<int>(blank), static_cast<int>(rows - blank)};
  }

 private:
  double step_s_;
  std::optional<double> newest_s_;
};

/// Appends a row to a spectrogram at its place. The caller has it repainted.
void AppendRow(auto& picture, std::span<const float> row, const RowPlace& place) {
  for (int i = std::min(place.blank, picture.Rows()); i > 0; --i) picture.AppendRowUnseen(kBlankRow);
  for (int i = std::min(place.rows, picture.Rows()); i > 0; --i) picture.AppendRowUnseen(row);
}

/// Appends whole rows, which lie end to end, to a spectrogram, and has it repainted once.
void AppendRows(auto& picture, std::span<const float> rows) {
  const std::size_t length = picture.Columns();
  for (; rows.size() >= length; rows = rows.subspan(length)) picture.AppendRowUnseen(rows.first(length));
  picture.update();
}

}  // namespace qelora::analysis
