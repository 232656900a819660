#include "graphs/common/scope_controls.h"

#include "frame/controls.h"

namespace qelora::graphs {

using frame::Named;

IntervalBox::IntervalBox(const ScopeWording& wording) : decimals_(wording.interval_decimals) {
  connect(this, &QLineEdit::editingFinished, this, [this] {
    if (!Typed()) Restore();
  });
}

void IntervalBox::ShowSeconds(double seconds) {
  seconds_ = seconds;
  if (!isModified()) Restore();
}

std::optional<double> IntervalBox::TakeTyped() {
  if (!isModified()) return std::nullopt;
  setModified(false);
  return Typed();
}

std::optional<double> IntervalBox::Typed() const {
  const std::optional<double> number = frame::TypedNumber(*this);
  return number && *number >= 0 ? number : std::nullopt;
}

void IntervalBox::Restore() {
  setText(QString::number(seconds_, 'f', decimals_));
}

ScopeControls::ScopeControls(const ScopeWording& wording)
    : interval(Named(new IntervalBox(wording), "interval", "Интервал отображения сигнала")),
      apply(Named(new QPushButton("Применить"), "apply", "Нажмите для вступления изменений в силу")),
      decade(Named(new QComboBox, "decade", "Частота дискретизации каналов")),
      update(Named(new QComboBox, "update", wording.update_hint)),
      stop(Named(new QPushButton, "stop", wording.stop_hint)),
      record(Named(new QPushButton("Запись"), "record", "Запись результатов в файл")),
      exit(Named(new QPushButton("Выход"), "exit", "Выход из программы")) {
  update->addItems({wording.fast_update, wording.slow_update});
}

}  // namespace qelora::graphs
