#pragma once

#include "generators/common/shocks/series_window.h"

namespace qelora::shaker {

/// "Ударный спектр": the shock response spectrum of the last shock, or the mean of all, and where it peaks.
class SpectrumWindow : public SeriesWindow {
 protected:
  struct Wording {
    QString file_prefix;
    QString x_format;
    QString value_format;  ///< In the table.
    QString last_shock;    ///< The name of the measured curve unless it is the mean.
  };
  struct Curve {
    QString name;
    Color color;
    int line_width;
    std::vector<float> values;
  };
  /// What the view must show.
  struct Extent {
    double lowest_hz;
    double highest_hz;
    double lowest;
    double highest;
  };

  SpectrumWindow(const Wording& wording, const TestSource& source, const Series& series, QWidget* parent);

  /// In the order of the chart and of the table's columns.
  virtual std::vector<Curve> Curves() const = 0;
  /// It is asked until it has levels above 0.
  virtual Extent View() const = 0;
  /// The table's lines before the peak, and its two lines of captions.
  virtual QStringList TableTitle() const = 0;
  virtual QStringList TableCaptions() const = 0;
  virtual Color TableColor(const Curve& curve) const { return curve.color; }

  QString Caption() const;
  Curve MeasuredCurve() const;
  /// All frequencies, from a spectrum's first value up to its largest.
  Extent ExtentOf(std::span<const float> spectrum) const;

 private:
  void Rebuild() final;
  QStringList Draw() final;
  void WriteTable(formats::DtuWriter& table) const final;
  QStringList TitleLines() const final;

  void SetAxes(int curves);
  /// The peak's level and its frequency.
  QStringList PeakTexts() const;

  const Wording wording_;
  bool has_axes_ = false;
};

}  // namespace qelora::shaker
