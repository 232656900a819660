#include "devices/devhub/pages/sensor_tabs.h"

#include <QBoxLayout>
#include <QLabel>
#include <algorithm>
#include <cmath>

#include "activex/common/ole_color.h"
#include "activex/grid/grid_ctrl.h"
#include "devices/devhub/views/param_lists.h"
#include "frame/controls.h"

namespace qelora::devhub {
namespace {

using Point = vinto::param::Point;

/// Of the curve's height, above it and below.
constexpr double kCurveMargin = 0.1;
constexpr double kSmallestChartSpan = 1e-30;
constexpr int kStraightLines = 2;

QVBoxLayout* LayoutUnderHeading(QWidget* tab, const QString& text) {
  auto* heading = frame::Named(new QLabel(text), "heading");
  QFont font = heading->font();
  font.setBold(true);
  heading->setFont(font);
  auto* layout = new QVBoxLayout(tab);
  layout->addWidget(heading);
  return layout;
}

grid::CGridCtrl* NewCalibrationChart() {
  using activex::ToOleColor;
  const activex::OleColor blue = ToOleColor({0, 138, 194});
  auto* chart = frame::Named(new grid::CGridCtrl, "curve");
  chart->SetClrFon(ToOleColor(chart->palette().base().color()));
  chart->SetClrGrd(blue);
  chart->SetClrDig(blue);
  chart->SetClrCrs(ToOleColor({215, 245, 255}));
  chart->SetClrGrf(ToOleColor({255, 55, 0}));
  chart->SetTypeAbs(grid::kNoVerticalLines | grid::kOwnCoordinates | grid::kNoHorizontalLines | grid::kAlwaysYLabels);
  chart->SetTypeLine(kStraightLines);
  chart->SetUporDelta(kSmallestChartSpan);
  chart->SetMakeUpor(0);
  chart->FormatX({});
  chart->FormatY({});
  return chart;
}

}  // namespace

CVintoTab::CVintoTab(const vinto::page& page) : CTab(page.name) {
  auto* list = new CParamsList;
  for (const vinto::param& param : page.params) list->AddParam(param);
  LayoutUnderHeading(this, page.text)->addWidget(list);
}

CCalibrationTab::CCalibrationTab(const vinto::page& page)
    : CTab(page.name), page_(page), chart_(NewCalibrationChart()) {
  auto* table = new CTable;
  for (const vinto::param& param : page.params) table->AddPoint(param);
  connect(table, &CTable::PointChanged, this, &CCalibrationTab::UpdateCalibrationGraph);
  QVBoxLayout* const layout = LayoutUnderHeading(this, page.text);
  for (QWidget* half : std::initializer_list<QWidget*>{table, chart_}) {
    half->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Ignored);
    layout->addWidget(half, 1);
  }
  UpdateCalibrationGraph();
}

void CCalibrationTab::UpdateCalibrationGraph() {
  std::vector<float> xs;
  std::vector<float> ys;
  for (const auto& [x, y] : CalibrationCurve(page_)) {
    xs.push_back(x);
    ys.push_back(y);
  }
  chart_->setVisible(!ys.empty());
  if (ys.empty()) return;
  const auto [lowest, highest] = std::ranges::minmax(ys);
  const double range = double{highest} - lowest;
  const double margin = range > 0 ? kCurveMargin * range : 1;
  chart_->SetSize(static_cast<int>(ys.size()));
  chart_->AltC(xs);
  chart_->Paint(ys);
  chart_->SetMathly(lowest - margin);
  chart_->SetMathdy(range + 2 * margin);
}

std::vector<Point> CalibrationCurve(const vinto::page& page) {
  std::vector<Point> points;
  for (const vinto::param& param : page.params) {
    if (param.type() != formats::FieldType::kPoint) continue;
    const Point point = param.point();
    points.push_back(std::isfinite(point[0]) && std::isfinite(point[1]) ? point : Point());
  }
  std::ranges::stable_sort(points, {}, [](const Point& point) { return point[0]; });
  return points;
}

}  // namespace qelora::devhub
