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
    // Time goes back when playback seeks.
    if (!newest_s_ || end_s < *newest_s_ - step_s_) newest_s_ = end_s - span_s;
    const auto rows_before = [this](double time_s) {
      constexpr double kRoundingSlack = 1e-6;
      return std::ceil((time_s - *newest_s_) / step_s_ - 0.5 - kRoundingSlack);
    };
    const double rows = std::clamp(rows_before(end_s), 1.0, kMostRows);
    const double blank = std::clamp(rows_before(end_s - span_s), 0.0, rows - 1);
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

/// Appends whole rows, which lie end to end and end at `end_s`, to a spectrogram, and has it repainted once.
void AppendRows(auto& picture, std::span<const float> rows, double end_s, RowClock& clock) {
  const std::size_t length = picture.Columns();
  const double span_s = static_cast<double>(rows.size() / length) * picture.RowStep();
  AppendRow(picture, {}, {.blank = clock.Take(end_s, span_s).blank, .rows = 0});
  for (; rows.size() >= length; rows = rows.subspan(length)) picture.AppendRowUnseen(rows.first(length));
  picture.update();
}

}  // namespace qelora::analysis
