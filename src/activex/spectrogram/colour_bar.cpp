#include "activex/spectrogram/colour_bar.h"

namespace qelora::activex {

void CoupleColourBar(SpectrogramView& view, colorbar::CColorbarCtrl& bar) {
  const auto take_levels = [&view, &bar] {
    view.SetLevelLow(bar.Mathly());
    view.SetLevelSpan(bar.Mathdy());
  };
  QObject::connect(&view, &SpectrogramView::ViewChanged, &bar, [&view, &bar] { ShowLevelsOnBar(view, bar); });
  QObject::connect(&bar, &colorbar::CColorbarCtrl::MouseWheel, &view, take_levels);
  QObject::connect(&bar, &colorbar::CColorbarCtrl::MouseUp, &view, [&view, &bar, take_levels] {
    take_levels();
    if (bar.AutoColor()) view.FitLevelRange();
    ShowLevelsOnBar(view, bar);
  });
}

void ShowLevelsOnBar(const SpectrogramView& view, colorbar::CColorbarCtrl& bar) {
  bar.SetMathly(view.LevelLow());
  bar.SetMathdy(view.LevelSpan());
}

}  // namespace qelora::activex
