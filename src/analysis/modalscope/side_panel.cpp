#include "analysis/modalscope/side_panel.h"

#include <QLabel>

#include "analysis/common/side_column.h"

namespace qelora::modalscope {

SidePanel::SidePanel() {
  constexpr int kLongestInterval = 9;
  interval->setMaxLength(kLongestInterval);
  for (activex::CLevelbarCtrl* level : levels) level->setToolTip("Интегральный уровень сигнала");
  analysis::LayOutSideColumn(
      *this, {parameters, new QLabel("Интервал, с"), interval, apply, auto_scale, start, stop, spectrum, save,
              auto_start, new QLabel("через ,с"), auto_delay, journal, levels[kReference], levels[kMeasured], exit});
}

}  // namespace qelora::modalscope
