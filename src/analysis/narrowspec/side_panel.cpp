#include "analysis/narrowspec/side_panel.h"

#include <QLabel>
#include <QVBoxLayout>

namespace qelora::narrowspec {
namespace {

template <typename Control>
Control* Named(Control* control, const char* name, const QString& tool_tip) {
  control->setObjectName(name);
  control->setToolTip(tool_tip);
  return control;
}

QLineEdit* NewReadout() {
  auto* readout = new QLineEdit;
  readout->setReadOnly(true);
  readout->setFocusPolicy(Qt::ClickFocus);
  readout->setAlignment(Qt::AlignCenter);
  return readout;
}

}  // namespace

SidePanel::SidePanel()
    : parameters(Named(new QPushButton("Параметры"), "parameters", "Настройка параметров анализа")),
      start_stop(Named(new QPushButton("Стоп"), "start_stop", "Остановка и запуск анализа")),
      save(Named(new QPushButton("Запись"), "save", "Запись результатов в файл")),
      elapsed(Named(NewReadout(), "elapsed", "Время накопления дополнительных графиков")),
      peak_frequency(Named(NewReadout(), "peak_frequency", "Гармоника с максимальным вкладом")),
      peak_level(Named(NewReadout(), "peak_level", "Максимальный уровень")),
      input_level(Named(new activex::CLevelbarCtrl, "input_level", "Уровень сигнала в долях диапазона канала")),
      read(Named(new QPushButton("Чтение"), "read", "Выбор файла результатов")) {
  auto* peak_caption = new QLabel("Максимум");
  peak_caption->setAlignment(Qt::AlignCenter);
  input_level->setFixedHeight(elapsed->sizeHint().height());

  auto* column = new QVBoxLayout(this);
  column->setContentsMargins(2, 2, 2, 2);
  column->setSpacing(2);
  for (QWidget* control : std::initializer_list<QWidget*>{parameters, start_stop, save, elapsed, peak_caption,
                                                          peak_frequency, peak_level, input_level, read}) {
    column->addWidget(control);
  }
  column->addStretch();

  // A window that is too low cuts the column off, and does not squeeze it.
  setMinimumHeight(column->minimumSize().height());
  setFixedWidth(fontMetrics().horizontalAdvance(" 1000.000000 мм/с "));
}

}  // namespace qelora::narrowspec
