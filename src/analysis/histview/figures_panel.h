#pragma once

#include <QCheckBox>
#include <QLabel>
#include <QWidget>

#include "analysis/histview/distribution.h"
#include "frame/editable_table.h"

namespace qelora::histview {

/// The table of figures, the switch of the visible part, and the description of the figure that was clicked.
class FiguresPanel : public QWidget {
 public:
  FiguresPanel();

  void Show(const Distribution& result);

  QCheckBox* const visible_part = new QCheckBox("Расчёт параметров по видимой части");

 private:
  bool eventFilter(QObject* watched, QEvent* event) override;

  frame::CListCtrlEx* table_ = new frame::CListCtrlEx({"Параметр", "Значение"});
  QLabel* description_ = new QLabel("Описание параметра и формула его рассчёта");
};

}  // namespace qelora::histview
