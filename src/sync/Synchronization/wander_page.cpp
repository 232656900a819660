#include "sync/Synchronization/wander_page.h"

#include <QBoxLayout>
#include <QLineEdit>

#include "activex/xychart/xychart_ctrl.h"
#include "frame/controls.h"
#include "sync/Synchronization/texts.h"

namespace qelora::synchronization {
namespace {

constexpr float kFarthestM = 20'000'000;
constexpr int kPlaneXy = 4;
constexpr QSize kFieldSize(100, 24);

constexpr struct {
  const char* name;
  const char* tool_tip;
} kWanderFields[] = {{"mean_latitude", "Средняя широта"},
                     {"mean_longitude", "Средняя долгота"},
                     {"latitude_deviation", "СКО широты"},
                     {"longitude_deviation", "СКО долготы"},
                     {"points", "Количество точек"}};

xychart::CXychartCtrl* NewWanderChart() {
  auto* chart = frame::Named(new xychart::CXychartCtrl, "wander");
  chart->SetClrCur(0xC02020);
  chart->SetClrFon(0xD8E9EC);
  chart->SetClrGrd(0x00C0C0);
  chart->SetClrNum(0x004040);
  chart->SetClrGrfBeg(0x2020C0);
  chart->SetClrGrfEnd(0x2020C0);
  chart->SetClrLeg(0x000080);
  chart->SetTypeCoord(kPlaneXy);
  chart->SetUporXNis(-kFarthestM);
  chart->SetUporXVerh(kFarthestM);
  chart->SetMathLX(-kFarthestM);
  chart->SetMathDX(kFarthestM);
  chart->SetUporYNis(-kFarthestM);
  chart->SetUporYVerh(kFarthestM);
  chart->SetMathLY(-kFarthestM);
  chart->SetMathDY(kFarthestM);
  chart->SetUporZNis(0);
  chart->SetMathLZ(0);
  chart->SetMathDZ(Wander::kMostPoints);
  chart->SetDeltaT(1);
  chart->FormatT("Время %.0f с");
  chart->FormatX("Х %.6f м");
  chart->FormatY("Y %.6f м");
  return chart;
}

}  // namespace

WanderPage::WanderPage() : chart_(NewWanderChart()) {
  auto* column = new QVBoxLayout;
  for (std::size_t index = 0; const auto& [name, tool_tip] : kWanderFields) {
    QLineEdit* field = fields_[index++] = frame::Named(new QLineEdit, name, tool_tip);
    field->setReadOnly(true);
    field->setAlignment(Qt::AlignCenter);
    field->setFixedSize(kFieldSize.expandedTo({fontMetrics().horizontalAdvance(" -000°00.00000' "), 0}));
    column->addWidget(field);
  }
  column->addStretch();
  auto* layout = new QHBoxLayout(this);
  layout->setContentsMargins({});
  layout->setSpacing(0);
  layout->addWidget(chart_, 1);
  layout->addLayout(column);
}

void WanderPage::Show(const Wander& wander) {
  Draw(wander, 4);
}

void WanderPage::Follow(const Wander& wander) {
  if (wander.latitude().Count() != shown_fixes_) Draw(wander, 5);
}

void WanderPage::Draw(const Wander& wander, int decimals) {
  shown_fixes_ = wander.latitude().Count();
  const int points = static_cast<int>(wander.x().size());
  chart_->SetNumPoints(points);
  chart_->SetUporZVerh(static_cast<float>(points));
  chart_->PutXYPoints(wander.x(), wander.y());
  chart_->AutoScale();

  const double angles[] = {wander.latitude().Mean(), wander.longitude().Mean(), wander.latitude().Deviation(),
                           wander.longitude().Deviation()};
  for (std::size_t index = 0; index < fields_.size(); ++index) {
    const QString text = index < std::size(angles) ? AngleText(angles[index], 0, decimals) : QString::number(points);
    if (fields_[index]->text() != text) fields_[index]->setText(text);
  }
}

}  // namespace qelora::synchronization
