#include "analysis/syncaverage/section_window.h"

#include <QVBoxLayout>
#include <cmath>

#include "analysis/syncaverage/result_files.h"
#include "frame/controls.h"
#include "frame/dialog_qel.h"

namespace qelora::syncaverage {

SectionWindow::SectionWindow(frame::CDialog_QEL& host, const Description& measured)
    : FloatingWindow(host), measured_(measured) {
  setWindowTitle("Синхронное накопление - Проходная гармоник");
  for (glchart::CGlchartCtrl* chart : {orders_chart_, speed_chart_}) {
    chart->SetOsc(1);
    chart->SetShowScalePropPage(1);
    chart->SetTextXAxis("с");
  }
  orders_chart_->Formatxy(windowTitle());
  speed_chart_->Formatxy("Синхронное накопление Время--> Обороты");
  speed_chart_->FormatY("Обороты %7.0f об/мин");
  speed_chart_->PutChnText("Обороты", 0);
  speed_chart_->SetTextYAxis("об/мин");

  auto* charts = new QWidget;
  auto* column = new QVBoxLayout(charts);
  column->setContentsMargins({});
  column->setSpacing(1);
  column->addWidget(frame::Named(orders_chart_, "orders"), 2);
  column->addWidget(frame::Named(speed_chart_, "speed"), 1);
  SetView(charts);
  AddStartAndStop();
  AddButton("save", "Запись", [this] {
    if (speed_.IsEmpty()) return this->host().ShowError(frame::kNoResultToSaveText);
    SaveAs({.prefix = kResultPrefix}, [this](const QString& path) { return Write(path); });
  });

  // One record after another has its channels at the same places.
  connect(&host.port(), &dataport::CDataportCtrl::FileMode, this, [this] {
    if (IsOpen()) Reset();
  });
  paint_soon_.setSingleShot(true);
  paint_soon_.callOnTimeout(this, &SectionWindow::PaintHistories);
}

void SectionWindow::Retitle() {
  const Settings& settings = measured_.settings;
  DescribeLevels(*orders_chart_, measured_);
  for (int curve = 0; curve < settings.curves; ++curve) {
    const QString name = "Гармоника " + QString::number(settings.curve_orders[curve]);
    orders_chart_->SetInd(curve);
    orders_chart_->SetClrGrf(settings.curve_colors[curve]);
    orders_chart_->SetValid(settings.curve_orders[curve] != 0);
    orders_chart_->PutChnText(name, curve);
    orders_chart_->FormatY(name + ' ' + measured_.LevelFormat());
  }
  speed_chart_->setVisible(settings.speed_graph);
}

void SectionWindow::Reset() {
  const Settings& settings = measured_.settings;
  const auto points = static_cast<int>(settings.section_points);
  const double step_s = settings.averaging_s;
  for (glchart::CGlchartCtrl* chart : {orders_chart_, speed_chart_}) {
    const analysis::Range whole{step_s, step_s * points};
    if (chart->Size() != points || chart->Xfirst() != step_s) analysis::SetXAxis(*chart, points, whole, whole);
    chart->FormatX(step_s == std::trunc(step_s) ? "Время %7.0fс" : "Время %7.1fс");
  }
  orders_chart_->SetNumber(settings.curves);
  speed_.Clear();
  speed_.SetCapacity(points);
  curves_.assign(settings.curves, speed_);
  orders_range_ = speed_range_ = {};
  PaintHistories();
}

void SectionWindow::Feed(std::span<const float> levels, float speed_rpm, const analysis::RowPlace& place) {
  if (!IsOpen() || !IsRunning()) return;
  for (std::size_t curve = 0; curve < curves_.size(); ++curve) {
    const int order = measured_.settings.curve_orders[curve];
    const float level = order >= 1 && order <= measured_.settings.orders ? levels[order - 1] : 0;
    curves_[curve].Append(level, place);
    if (const auto range = orders_range_.Take({&level, 1})) analysis::SetLevels(*orders_chart_, *range);
  }
  speed_.Append(speed_rpm, place);
  if (const auto range = speed_range_.Take({&speed_rpm, 1})) analysis::SetLevels(*speed_chart_, *range);
  if (!paint_soon_.isActive()) paint_soon_.start(analysis::kRepaintDelay);
}

void SectionWindow::PaintHistories() {
  for (int curve = 0; const analysis::LevelHistory& history : curves_) {
    orders_chart_->SetInd(curve++);
    orders_chart_->Paint(history.AlongAxis());
  }
  speed_chart_->Paint(speed_.AlongAxis());
}

bool SectionWindow::Write(const QString& path) const {
  std::vector<OrderHistory> used;
  for (std::size_t curve = 0; curve < curves_.size(); ++curve) {
    if (const int order = measured_.settings.curve_orders[curve]) used.push_back({order, curves_[curve].AlongAxis()});
  }
  return WriteTable(path, SectionTable(measured_, used));
}

}  // namespace qelora::syncaverage
