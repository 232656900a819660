#include "analysis/syncaverage/spectrogram_window.h"

#include <QHBoxLayout>
#include <QPushButton>
#include <vector>

#include "analysis/common/side_column.h"
#include "analysis/syncaverage/result_files.h"
#include "frame/controls.h"
#include "frame/fitted_range.h"
#include "platform/numbers.h"

namespace qelora::syncaverage {

CutWindow::CutWindow(frame::CDialog_QEL& host) : FloatingWindow(host) {
  constexpr int kStraightLines = 2;
  frame::ApplyGraphColors(graph_);
  graph_->SetClrFon(activex::kButtonFace);
  graph_->SetTypeLine(kStraightLines);
  // The grid draws a point in the middle of its step, and there its own coordinate stands.
  graph_->SetTypeAbs(grid::kNoVerticalLines | grid::kOwnCoordinates);
  graph_->FormatX("Гармоника %.0f");
  SetView(graph_);
  AddExitButton();
}

void CutWindow::Show(const activex::SpectrogramView& source, const QString& level_format) {
  std::vector<float> levels(source.Columns()), orders(source.Columns());
  for (int column = 0; column < source.Columns(); ++column) {
    levels[column] = source.Cell(column, source.CursorRow());
    orders[column] = static_cast<float>(source.XOfColumn(column));
  }

  setWindowTitle(platform::FormatNumber(u"Спектрограмма - Сечение по гармоникам на %7.2f с",
                                        source.CursorRow() * source.RowStep()));
  graph_->Formatxy(windowTitle());
  graph_->FormatY("Уровень = " + level_format);
  analysis::SetXAxis(*graph_, source.Columns(), {source.XFirst(), static_cast<double>(source.Columns())},
                     {source.XStart(), source.XSpan() + 1});
  graph_->AltC(orders);
  graph_->Paint(levels);
  frame::FitChartTo(*graph_, levels);
  Open();
  raise();
}

SpectrogramWindow::SpectrogramWindow(frame::CDialog_QEL& host, analysis::SpectrogramForm form,
                                     const Description& measured, const grid::CGridCtrl& main_graph)
    : HistoryWindow(host, form,
                    {.interval_label = "Интервал, с",
                     .most_rows = 1000,
                     .file = {.prefix = kResultPrefix,
                              .extension = ".grn",
                              .filter = "Файл результатов (*.grn);;Все файлы (*)"}}),
      measured_(measured),
      main_graph_(main_graph),
      cut_(host) {
  setWindowTitle(QString(kProgram.title) + (IsFlat() ? " - " : " - 3D ") + "Спектрограмма");
  AddLabel("Сечения");
  auto* pair = new QWidget;
  auto* row = new QHBoxLayout(pair);
  row->setContentsMargins({});
  auto* time_cut = frame::Named(new QPushButton("T"), "time_cut");
  time_cut->setEnabled(false);  // There is no such section; the section window shows levels against time.
  for (QPushButton* button :
       {analysis::NewButton("order_cut", "F", [this] { cut_.Show(view(), measured_.LevelFormat()); }), time_cut}) {
    button->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed);
    row->addWidget(button);
  }
  AddControl(pair);
}

void SpectrogramWindow::Retitle() {
  view().SetReadoutFormat("Гармоника %7.0f  Время %7.1fс  Уровень " + measured_.LevelFormat());
  view().SetLegendColor(main_graph_.ClrLeg());
  view().SetDigitColor(main_graph_.ClrDig());
  view().SetGridColor(main_graph_.ClrGrd());
}

void SpectrogramWindow::Reset() {
  const int columns = measured_.settings.orders + (IsFlat() ? 0 : 1);
  if (columns != view().Columns()) view().SetXSpan(0);
  StartHistory(columns, measured_.settings.averaging_s);
  view().SetXFirst(1);
  view().SetXLast(columns);
  range_ = {};
}

void SpectrogramWindow::Feed(std::span<const float> levels, const analysis::RowPlace& place) {
  if (!IsOpen() || !IsRunning()) return;
  const std::span<const float> row = levels.first(view().Columns());
  HistoryWindow::Feed(row, place);
  if (const auto range = range_.Take(row)) {
    view().SetLevelLow(range->start);
    view().SetLevelSpan(range->span);
  }
}

QStringList SpectrogramWindow::Comments() const {
  return SpectrogramComments(measured_);
}

void SpectrogramWindow::OnClosed() {
  cut_.Close();
  HistoryWindow::OnClosed();
}

}  // namespace qelora::syncaverage
