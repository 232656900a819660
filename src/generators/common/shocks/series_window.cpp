#include "generators/common/shocks/series_window.h"

#include <QCheckBox>
#include <QLabel>

#include "frame/controls.h"

namespace qelora::shaker {

void TimeView::ApplyTo(glchart::CGlchartCtrl& chart, int curves, const QString& unit) const {
  chart.SetOsc(1);
  chart.SetNarrowspec(0);
  chart.SetTypeLine(1);
  chart.FormatX(x_format);
  chart.SetTextXAxis("мс");
  chart.SetTextYAxis(unit);
  chart.SetSize(static_cast<int>(points));
  chart.SetNumber(curves);
  SetXRange(chart, first_ms, end_ms);
  chart.SetMathly(lowest);
  chart.SetMathdy(highest - lowest);
}

SeriesWindow::SeriesWindow(const Style& style, const TestSource& source, const Series& series, QWidget* parent)
    : ResultWindow(source, style.file_prefix, std::chrono::milliseconds(500), parent),
      series_(series),
      averaged_(frame::Named(new QCheckBox(" Усреднённый график"), "averaged")) {
  AddAboveLegend(averaged_);
  averaged_->setVisible(style.has_average);
  connect(averaged_, &QCheckBox::toggled, this, &SeriesWindow::Refresh);
  if (!style.has_legend) {
    legend().hide();
    auto* gap = new QWidget;
    gap->setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Expanding);
    AddAboveLegend(gap);
  }
  for (const char* name : {"device", "shaker_name", "test_type", "fact_1", "fact_2", "fact_3", "fact_4", "date"}) {
    lines_.push_back(frame::Named(new QLabel, name));
    AddBelowLegend(lines_.back());
  }
}

bool SeriesWindow::IsAveraged() const {
  return averaged_->isChecked();
}

QString SeriesWindow::AveragedText() const {
  return IsAveraged() ? averaged_->text() : QString();
}

void SeriesWindow::Refresh() {
  const QStringList texts = QStringList{facts().device_text, facts().test.ShakerText(), facts().test_type}
                            << Draw() << MomentText(facts().moment);
  for (std::size_t index = 0; index < lines_.size(); ++index) lines_[index]->setText(texts.value(index));
}

QStringList SeriesReport::FactLines() const {
  return {facts().duration_text, facts().AmplitudeText(), facts().TotalTimeText(), facts().test.ElapsedTimeText()};
}

void SeriesReport::AddKeys(formats::DtuWriter& table, std::vector<formats::DtuCurve> curves) {
  table.AddHeader(formats::DtuReportHeader{.osc = 1, .type_line = 2, .curves = std::move(curves)});
}

void SeriesReport::AddRows(formats::DtuWriter& table, std::ptrdiff_t first_point, std::size_t points,
                           QStringView time_format, QStringView value_format,
                           const std::vector<std::span<const float>>& columns) const {
  for (std::size_t point = 0; point < points; ++point) {
    const auto from_zero = static_cast<double>(first_point + static_cast<std::ptrdiff_t>(point));
    QString line = table.Cell(1000 * from_zero / facts().rate_hz, time_format);
    for (const std::span<const float> column : columns) {
      line += '\t' + table.Cell(point < column.size() ? column[point] : 0, value_format);
    }
    table.AddLine(line);
  }
}

QStringList SeriesReport::TitleLines() const {
  return QStringList{facts().test_type, facts().test.ReportTitle()}
         << series().DocumentLines(facts().AmplitudeText(), facts().duration_text + facts().edges_text);
}

}  // namespace qelora::shaker
