#pragma once

#include <QAction>

#include "generators/common/control/transfer_watch.h"
#include "generators/common/indicator_group.h"

namespace qelora::shaker {

/// The transfer coefficient between its bounds, which are watched while "Вид" shows them.
struct TransferFields {
  struct Style {
    QString title = {};
    QString label = "Коэффициент передачи";
    QString menu_text = "Передаточная характеристика";
    IndicatorFormat format = {};
  };

  TransferWatch Watch() const { return {toggle->isChecked(), min->Value(), max->Value()}; }

  IndicatorGroup* group;
  activex::CLampctlCtrl* max;
  activex::CLampctlCtrl* value;
  activex::CLampctlCtrl* min;
  QAction* toggle;
};

}  // namespace qelora::shaker
