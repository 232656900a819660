#pragma once

#include "activex/colorbar/colorbar_ctrl.h"
#include "activex/spectrogram/spectrogram_view.h"

namespace qelora::activex {

/// Makes `bar` the scale of `view` for as long as both live: what the user does to the levels of one shows on the
/// other, and a click on the bar's lowest fifth fits them to the data.
void CoupleColourBar(SpectrogramView& view, colorbar::CColorbarCtrl& bar);

/// For after the program itself has set the levels of the view.
void ShowLevelsOnBar(const SpectrogramView& view, colorbar::CColorbarCtrl& bar);

}  // namespace qelora::activex
