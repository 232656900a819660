#include "analysis/modalscope/response_window.h"

#include <QBoxLayout>

#include "analysis/windows/chart_setup.h"
#include "frame/value_format.h"

namespace qelora::modalscope {
namespace {

enum ResponseChart { kAmplitudeChart, kPhaseChart };

}  // namespace

AFCH::AFCH(frame::CDialog_QEL& host) : FloatingWindow(host) {
  setObjectName("response_window");
  setWindowTitle("Амплитудная и фазовая характеристики");
  auto* view = new QWidget;
  auto* column = new QVBoxLayout(view);
  column->setContentsMargins({});
  const auto add_chart = [&](glchart::CGlchartCtrl& chart, const QString& readout, double lowest, double highest) {
    chart.SetUporNis(lowest);
    chart.SetUporVerh(highest);
    analysis::SetLevels(chart, {lowest, highest - lowest});
    chart.FormatX("Частота %7.2fГц");
    chart.FormatY(readout);
    column->addWidget(&chart, 1);
  };
  add_chart(charts_[kAmplitudeChart], QString("Амплитуда ") + frame::kAnySize, -1, 100'000);
  add_chart(charts_[kPhaseChart], "Фаза %7.2fград.", -200, 200);
  charts_[kPhaseChart].SetNarrowspec(0);
  SetView(view);
  AddButton("save", "Запись", [this] { WriteResponseFile(); });
}

void AFCH::Show(const Source& source, double rate_hz, const FrequencyResponse& response) {
  source_ = source;
  rate_hz_ = rate_hz;
  response_ = response;
  charts_.SetLines(static_cast<int>(response.amplitudes.size()), rate_hz);
  for (const int chart : {kAmplitudeChart, kPhaseChart}) {
    charts_[chart].SetReference(source.channels[kReference].reference);
    charts_[chart].Paint(chart == kAmplitudeChart ? response.amplitudes : response.phases_degrees);
  }
  charts_.FitLevels(kAmplitudeChart);
}

void AFCH::WriteResponseFile() {
  if (!response_) return;
  const QString text = ResponseText(source_, rate_hz_, *response_);
  SaveAs(DialogFor("mdsc_"), [&](const QString& path) { return WriteResultFile(path, text); });
}

}  // namespace qelora::modalscope
