#include <QCoreApplication>
#include <QPainter>
#include <algorithm>

#include "activex/glchart/glchart_ctrl.h"
#include "support/process.h"
#include "support/signals.h"
#include "support/speed_target.h"

namespace qelora::glchart {
namespace {

constexpr QSize kSize(1200, 700);
constexpr int kPoints = 131072;

void ShowWhole(CGlchartCtrl& chart, int points) {
  chart.resize(kSize);
  chart.SetSize(points);
  chart.SetXend(points);
  chart.SetMathlx(0);
  chart.SetMathdx(points);
  chart.SetMathly(-1);
  chart.SetMathdy(2);
}

void DrawFrame(CGlchartCtrl& chart, std::span<const float> values, QImage& picture) {
  chart.Paint(values);
  QPainter painter(&picture);
  chart.DrawPicture(painter, 0, 0, kSize.width(), kSize.height());
}

const bench::SpeedTarget kFrame("glchart: frame of 131072 points / drawLines of its columns", 1.0 / 3, [] {
  const std::vector<float> noise = test::UniformNoise(kPoints);
  const auto row = [](float value) { return static_cast<int>((1 - value) / 2 * kSize.height()); };
  QList<QLine> columns;
  for (int x = 0; x < kSize.width(); ++x) {
    const auto [min, max] =
        std::ranges::minmax(std::span(noise).subspan(x * kPoints / kSize.width(), kPoints / kSize.width()));
    columns.append({x, row(min), x, row(max)});
  }
  CGlchartCtrl chart;
  ShowWhole(chart, kPoints);
  QImage picture(kSize, QImage::Format_RGB32);
  return bench::Ratio([&] { DrawFrame(chart, noise, picture); }, [&] { QPainter(&picture).drawLines(columns); });
});

const bench::SpeedTarget kMemory("glchart: MB that a chart of 1000 points takes beside its picture", 0.2, [] {
  constexpr int kCharts = 20;
  constexpr double kPictureMegabytes = kSize.width() * kSize.height() * 4.0 / (1 << 20);
  const std::vector<float> noise = test::UniformNoise(1000);
  QImage picture(kSize, QImage::Format_RGB32);
  std::vector<std::unique_ptr<CGlchartCtrl>> charts;
  const auto add_chart = [&] {
    charts.push_back(std::make_unique<CGlchartCtrl>());
    ShowWhole(*charts.back(), 1000);
    DrawFrame(*charts.back(), noise, picture);
    return test::ResidentMegabytes(QCoreApplication::applicationPid());
  };
  const double with_fonts_loaded = add_chart();
  for (int i = 1; i < kCharts; ++i) add_chart();
  return (add_chart() - with_fonts_loaded) / kCharts - kPictureMegabytes;
});

}  // namespace
}  // namespace qelora::glchart
