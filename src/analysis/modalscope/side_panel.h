#pragma once

#include <QCheckBox>
#include <QPushButton>

#include "activex/levelbar/levelbar_ctrl.h"
#include "analysis/modalscope/checked_edit.h"
#include "analysis/modalscope/pair.h"
#include "frame/controls.h"

namespace qelora::modalscope {

/// The column of controls beside the lists.
struct SidePanel : QWidget {
  SidePanel();

  QPushButton* const parameters = frame::Named(new QPushButton("Параметры"), "parameters");
  CheckedEdit* const interval = new CheckedEdit("interval", "%.3f");
  QPushButton* const apply = frame::Named(new QPushButton("Применить"), "apply_interval");
  QPushButton* const auto_scale = frame::Named(new QPushButton("Автомас."), "auto_scale", "Автомасштабирование");
  QPushButton* const start = frame::Named(new QPushButton("Старт"), "start", "Начать отображение сигнала");
  QPushButton* const stop = frame::Named(new QPushButton("Стоп"), "stop", "Остановка изображения");
  QPushButton* const spectrum = frame::Named(new QPushButton("Спектр"), "spectrum");
  QPushButton* const save = frame::Named(new QPushButton("Запись"), "save", "Запись результатов в файл");
  QCheckBox* const auto_start = frame::Named(new QCheckBox("Авто запуск"), "auto_start");
  CheckedEdit* const auto_delay = new CheckedEdit("auto_delay", "%g");
  QCheckBox* const journal = frame::Named(new QCheckBox("Журнал"), "show_journal");
  const Pair<activex::CLevelbarCtrl*> levels{new activex::CLevelbarCtrl, new activex::CLevelbarCtrl};
  QPushButton* const exit = frame::Named(new QPushButton("Выход"), "exit", "Выход из программы");
};

}  // namespace qelora::modalscope
