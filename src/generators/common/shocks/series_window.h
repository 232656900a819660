#pragma once

#include "generators/common/result_window.h"
#include "generators/common/shocks/series_facts.h"

class QCheckBox;

namespace qelora::shaker {

/// Makes a chart an oscillogram of so many points, in ms, with the Y window from `lowest` to `highest`.
struct TimeView {
  void ApplyTo(glchart::CGlchartCtrl& chart, int curves, const QString& unit) const;

  QString x_format;
  std::size_t points;
  double first_ms;
  double end_ms;
  double lowest;
  double highest;
};

/// The frame of a shock test's report and spectrum: a chart, and beside it eight lines about the test.
class SeriesWindow : public ResultWindow {
 protected:
  struct Style {
    QString file_prefix;
    bool has_average = false;
    bool has_legend = false;
  };

  SeriesWindow(const Style& style, const TestSource& source, const Series& series, QWidget* parent);

  /// Draws the curves, and returns the four lines between the test's type and the date.
  virtual QStringList Draw() = 0;

  /// Whether the user wants the mean of the shocks in place of the last one.
  bool IsAveraged() const;
  /// What a title then gains.
  QString AveragedText() const;

  const Series& series() const { return series_; }
  const SeriesFacts& facts() const { return series_.facts; }
  const SeriesResults& results() const { return series_.results; }

 private:
  void Refresh() final;

  const Series& series_;
  QCheckBox* averaged_;
  std::vector<QLabel*> lines_;
};

/// A report: the shock over time.
class SeriesReport : public SeriesWindow {
 protected:
  using SeriesWindow::SeriesWindow;

  /// The lines for `Draw` to return.
  QStringList FactLines() const;
  /// The keys, and a row for each of so many points: its time and the columns' values, which are 0 where they end.
  static void AddKeys(formats::DtuWriter& table, std::vector<formats::DtuCurve> curves);
  void AddRows(formats::DtuWriter& table, std::ptrdiff_t first_point, std::size_t points, QStringView time_format,
               QStringView value_format, const std::vector<std::span<const float>>& columns) const;

 private:
  QStringList TitleLines() const final;
};

}  // namespace qelora::shaker
