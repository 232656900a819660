#pragma once

#include <QLineEdit>
#include <QPushButton>

#include "activex/levelbar/levelbar_ctrl.h"

namespace qelora::narrowspec {

/// The column of buttons and read-outs beside the chart.
class SidePanel : public QWidget {
 public:
  SidePanel();

  QPushButton* const parameters;
  QPushButton* const start_stop;
  QPushButton* const save;
  QLineEdit* const elapsed;
  QLineEdit* const peak_frequency;
  QLineEdit* const peak_level;
  activex::CLevelbarCtrl* const input_level;
  QPushButton* const read;
};

}  // namespace qelora::narrowspec
