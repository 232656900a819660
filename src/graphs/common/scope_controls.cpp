#include "graphs/common/scope_controls.h"

#include "activex/common/number_entry.h"
#include "frame/controls.h"
#include "frame/entry_guard.h"

namespace qelora::graphs {

using frame::Named;

IntervalBox::IntervalBox(const ScopeWording& wording) : decimals_(wording.interval_decimals) {
  activex::RestrictToNumber(this, activex::Sign::kPositive);
}

void IntervalBox::ShowSeconds(double seconds) {
  if (!isModified()) setText(QString::number(seconds, 'f', decimals_));
}

std::optional<double> IntervalBox::TakeTyped() {
  if (!isModified() || !hasAcceptableInput()) return std::nullopt;
  setModified(false);
  return frame::TypedNumber(*this);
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
  frame::EntryGuard::Hold(*apply);
}

}  // namespace qelora::graphs
