#include "analysis/narrowspec/side_panel.h"

#include "analysis/common/side_column.h"

namespace qelora::narrowspec {

using analysis::Named;
using analysis::NewReadout;

SidePanel::SidePanel()
    : parameters(Named(new QPushButton("Параметры"), "parameters", "Настройка параметров анализа")),
      start_stop(Named(new QPushButton("Стоп"), "start_stop", "Остановка и запуск анализа")),
      save(Named(new QPushButton("Запись"), "save", "Запись результатов в файл")),
      elapsed(Named(NewReadout(), "elapsed", "Время накопления дополнительных графиков")),
      peak_frequency(Named(NewReadout(), "peak_frequency", "Гармоника с максимальным вкладом")),
      peak_level(Named(NewReadout(), "peak_level", "Максимальный уровень")),
      input_level(Named(new activex::CLevelbarCtrl, "input_level", "Уровень сигнала в долях диапазона канала")),
      read(Named(new QPushButton("Чтение"), "read", "Выбор файла результатов")) {
  input_level->setFixedHeight(elapsed->sizeHint().height());
  analysis::LayOutSideColumn(*this, {parameters, start_stop, save, elapsed, analysis::NewPeakCaption(), peak_frequency,
                                     peak_level, input_level, read});
}

}  // namespace qelora::narrowspec
