#include "analysis/narrowspec/side_panel.h"

#include "analysis/common/side_column.h"

namespace qelora::narrowspec {

using analysis::Named;

SidePanel::SidePanel()
    : start_stop(Named(new QPushButton("Стоп"), "start_stop", "Остановка и запуск анализа")),
      read(Named(new QPushButton("Чтение"), "read", "Выбор файла результатов")) {
  parameters->setToolTip("Настройка параметров анализа");
  save->setToolTip("Запись результатов в файл");
  elapsed->setToolTip("Время накопления дополнительных графиков");
  peak_frequency->setToolTip("Гармоника с максимальным вкладом");
  peak_level->setToolTip("Максимальный уровень");
  input_level->setToolTip("Уровень сигнала в долях диапазона канала");
  input_level->setFixedHeight(elapsed->sizeHint().height());
  analysis::LayOutSideColumn(*this, {parameters, start_stop, save, elapsed, analysis::NewPeakCaption(), peak_frequency,
                                     peak_level, input_level, read});
}

}  // namespace qelora::narrowspec
