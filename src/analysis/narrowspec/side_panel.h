#pragma once

#include <QPushButton>

#include "analysis/common/spectrum_side_panel.h"

namespace qelora::narrowspec {

/// The column of buttons and read-outs beside the chart.
class SidePanel : public analysis::SpectrumSidePanel {
 public:
  SidePanel();

  QPushButton* const start_stop;
  QPushButton* const read;
};

}  // namespace qelora::narrowspec
