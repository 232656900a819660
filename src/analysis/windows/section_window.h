#pragma once

#include <variant>
#include <vector>

#include "analysis/windows/child_window.h"
#include "analysis/windows/window_files.h"

namespace qelora::activex {
class SpectrogramView;
}
namespace qelora::grid {
class CGridCtrl;
}

namespace qelora::analysis {

struct SectionStyle;

/// A cut through a spectrogram's cursor: the spectrum of one row, or the history of one column.
class SectionWindow : public ChildWindow {
  Q_OBJECT

 public:
  SectionWindow(WindowContext& context, const activex::SpectrogramView& source, SectionAxis axis, Quantity quantity);

  void Retitle() override;
  void Reset() override;

  /// Cuts anew. Without a `Reset` the spectrogram must still have the same size.
  void Refresh();
  /// Cuts anew, and puts the chart's cursor on the spectrogram's.
  void FollowCursor();

 protected:
  void OnOpened() override { FollowCursor(); }
  void OnEnter() override { Close(); }

 private:
  bool OverTime() const { return axis_ == SectionAxis::kTime; }
  int Points() const;
  std::vector<float> Cut() const;
  void Save();

  const SectionStyle& style_;
  const activex::SpectrogramView& source_;
  const SectionAxis axis_;
  const Quantity quantity_;
  std::variant<glchart::CGlchartCtrl*, grid::CGridCtrl*> chart_;
};

}  // namespace qelora::analysis
