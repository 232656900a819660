#pragma once

#include <QWidget>

#include "activex/heatplot/heatplot_ctrl.h"
#include "viewer/recbrowse/view/slices.h"

namespace qelora::recbrowse {

/// A spectrogram with its colour bar, and the buttons that save slices of it.
class SpectrogramPage : public QWidget {
 public:
  explicit SpectrogramPage(const formats::Spectrogram& spectrogram);

  const activex::SpectrogramView& Plot() const { return *plot_; }
  /// The plot, and the colour bar beside it.
  QImage Picture() const;

 private:
  void SaveSlice(const QString& title, const Slice& slice);

  activex::CHeatplotCtrl* plot_;
  QWidget* bar_;
};

}  // namespace qelora::recbrowse
