#include "analysis/windows/history_window.h"

#include <QPushButton>
#include <algorithm>
#include <utility>

#include "activex/cgramma/cgramma.h"
#include "activex/heatplot/heatplot_ctrl.h"
#include "analysis/windows/number_edit.h"
#include "frame/dialog_qel.h"

namespace qelora::analysis {

activex::SpectrogramView* MakeSpectrogramView(SpectrogramForm form) {
  if (form == SpectrogramForm::kFlat) return new activex::CHeatplotCtrl;
  auto* relief = new activex::CGramma;
  relief->SetCursorColor(0x007F7F);
  relief->SetMarkerColor(0xFF0000);
  return relief;
}

HistoryWindow::HistoryWindow(frame::CDialog_QEL& host, SpectrogramForm form, Style style)
    : FloatingWindow(host),
      form_(form),
      style_(std::move(style)),
      view_(MakeSpectrogramView(form)),
      interval_(new NumberEdit("interval")) {
  SetView(view_);
  // One record after another has its channels at the same places.
  connect(&host.port(), &dataport::CDataportCtrl::FileMode, this, [this] { view_->Clear(); });
  AddStartAndStop();
  AddButton("save", "Запись", [this] {
    if (view_->Row(view_->Rows() - 1).empty()) return this->host().ShowError(frame::kNoResultToSaveText);
    SaveAs(style_.file, [this](const QString& path) { return Write(path); });
  });
  AddLabel(style_.interval_label);
  AddControl(interval_);
  AddButton("apply", "Применить", [this] { ApplyInterval(); });
}

void HistoryWindow::Feed(std::span<const float> row, const RowPlace& place) {
  if (!IsOpen() || !IsRunning()) return;
  AppendRow(*view_, row, place);
  view_->update();
}

void HistoryWindow::StartHistory(int columns, double row_step_s) {
  view_->SetColumns(columns);
  view_->SetRowStep(row_step_s);
  view_->SetRows(wanted_rows_);
  view_->Clear();
  interval_->ShowValue(view_->Rows() * row_step_s, "%.1f");
}

void HistoryWindow::OnEnter() {
  if (interval_->isModified()) ApplyInterval();
}

void HistoryWindow::ApplyInterval() {
  constexpr double kShortestSeconds = 1;
  constexpr double kFewestRows = 10;
  constexpr double kRoundingSlack = 1e-6;  // 2.3 s hold 23 rows of 0.1 s.
  const double rows = std::max(interval_->Value(), kShortestSeconds) / view_->RowStep() + kRoundingSlack;
  wanted_rows_ = static_cast<int>(std::clamp<double>(rows, kFewestRows, style_.most_rows));
  StartHistory(view_->Columns(), view_->RowStep());
}

void HistoryWindow::OnClosed() {
  view_->SetRows(1);  // Gives the memory back.
}

bool HistoryWindow::Write(const QString& path) const {
  for (int line = 0; const QString& comment : Comments()) view_->SetComment(line++, comment);
  return view_->Save(path);
}

}  // namespace qelora::analysis
