#include "analysis/common/spectrum_side_panel.h"

#include "analysis/common/side_column.h"

namespace qelora::analysis {

SpectrumSidePanel::SpectrumSidePanel()
    : parameters(Named(new QPushButton("Параметры"), "parameters")),
      save(Named(new QPushButton("Запись"), "save")),
      elapsed(Named(NewReadout(), "elapsed")),
      peak_frequency(Named(NewReadout(), "peak_frequency")),
      peak_level(Named(NewReadout(), "peak_level")),
      input_level(Named(new activex::CLevelbarCtrl, "input_level")) {}

void SpectrumSidePanel::ShowPeak(const QString& frequency, const QString& level) {
  ShowFromItsStart(*peak_frequency, frequency);
  ShowFromItsStart(*peak_level, level);
}

}  // namespace qelora::analysis
