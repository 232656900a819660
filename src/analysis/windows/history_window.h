#pragma once

#include <QStringList>
#include <span>

#include "activex/spectrogram/spectrogram_view.h"
#include "analysis/common/picture_rows.h"
#include "analysis/windows/floating_window.h"
#include "analysis/windows/window_files.h"
#include "frame/result_file.h"

namespace qelora::analysis {

class NumberEdit;

activex::SpectrogramView* MakeSpectrogramView(SpectrogramForm form);

/// A floating window that shows a program's results as rows, flat or in 3-D, with "Старт", "Стоп", "Запись" and the
/// interval that the rows cover. The derived class gives the view its X axis, levels and texts.
class HistoryWindow : public FloatingWindow {
 public:
  struct Style {
    const char* interval_label;
    int most_rows = activex::SpectrogramView::kCapacity;
    frame::ResultDialog file;
  };

  /// Does nothing unless the window is open and running.
  void Feed(std::span<const float> row, const RowPlace& place = {});

 protected:
  HistoryWindow(frame::CDialog_QEL& host, SpectrogramForm form, Style style);

  /// The eight lines with which a saved file begins.
  virtual QStringList Comments() const = 0;

  /// Empties the history. It keeps the number of rows that the user has asked for, at first 100.
  void StartHistory(int columns, double row_step_s);
  void OnClosed() override;

  activex::SpectrogramView& view() const { return *view_; }
  bool IsFlat() const { return form_ == SpectrogramForm::kFlat; }

 private:
  /// Applies an interval that was typed. Without one the history stays.
  void OnEnter() override;
  void ApplyInterval();
  bool Write(const QString& path) const;

  const SpectrogramForm form_;
  const Style style_;
  activex::SpectrogramView* const view_;
  NumberEdit* const interval_;
  int wanted_rows_ = 100;
};

}  // namespace qelora::analysis
