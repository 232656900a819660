#include "analysis/crosslag/correlogram_window.h"

#include "activex/spectrogram/colour_bar.h"
#include "analysis/crosslag/result_files.h"
#include "frame/controls.h"

namespace qelora::crosslag {

CorrelogramWindow::CorrelogramWindow(frame::CDialog_QEL& host, analysis::SpectrogramForm form,
                                     const Description& measured, glchart::CGlchartCtrl& main_chart)
    : HistoryWindow(host, form,
                    {.interval_label = "Интервал",
                     .file = {.prefix = kResultPrefix,
                              .extension = ".gru",
                              .filter = "Файл результатов (*.gru);;Все файлы (*)"}}),
      measured_(measured),
      main_chart_(main_chart) {
  frame::ApplyGraphColors(bar_);
  AddControl(frame::Named(bar_, "colour_bar"), 1);
  activex::CoupleColourBar(view(), *bar_);
}

void CorrelogramWindow::Renew(const Description& earlier) {
  if (!IsOpen()) return;
  const Settings& settings = measured_.settings;
  if (!measured_.HasSamePoints(earlier) || settings.averaging_s != earlier.settings.averaging_s) {
    StartHistory(measured_.Points(), settings.averaging_s);
  }
  const auto [start, span] = earlier.Axis();
  if (!measured_.HasSamePoints(earlier) || start != measured_.Axis().start || span != measured_.Axis().span)
    TakeAxisFromMainChart();
  Retitle();
}

void CorrelogramWindow::TakeLevelsFromMainChart() {
  const analysis::Range levels = analysis::LevelsInView(main_chart_);
  view().SetLevelLow(levels.start);
  view().SetLevelSpan(levels.span);
  activex::ShowLevelsOnBar(view(), *bar_);
}

QStringList CorrelogramWindow::Comments() const {
  return CorrelogramComments(measured_);
}

void CorrelogramWindow::OnOpening() {
  StartHistory(measured_.Points(), measured_.settings.averaging_s);
  TakeAxisFromMainChart();
  TakeLevelsFromMainChart();
  view().SetBackColor(main_chart_.ClrFon());
  view().SetGridColor(main_chart_.ClrGrd());
  view().SetDigitColor(main_chart_.ClrDig());
  view().SetLegendColor(main_chart_.ClrLeg());
  bar_->SetClrFon(main_chart_.ClrFon());
  Retitle();
}

void CorrelogramWindow::OnStart() {
  if (!IsFlat()) view().Clear();
}

void CorrelogramWindow::Retitle() {
  const auto& [first, second] = measured_.channels;
  setWindowTitle((IsFlat() ? "Коррелограмма - " : "3D-коррелограмма - ") + first.Title() + " * " + second.Title());
  const QString delay = measured_.settings.distance ? "Дистанция %7.2fм" : "Задержка %7.2fмс";
  view().SetReadoutFormat(delay + "  Время %5.0f с  Уровень " + measured_.LevelFormat());
}

void CorrelogramWindow::TakeAxisFromMainChart() {
  const auto [start, span] = measured_.Axis();
  const analysis::Range in_view = analysis::FrequenciesInView(main_chart_);
  view().SetXFirst(start);
  view().SetXLast(start + span - span / measured_.Points());
  view().SetXStart(in_view.start);
  view().SetXSpan(in_view.span);
  view().BringCursorIntoView();
}

}  // namespace qelora::crosslag
