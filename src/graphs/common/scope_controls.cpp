#include "graphs/common/scope_controls.h"

#include "frame/controls.h"
#include "platform/numbers.h"

namespace qelora::graphs {

using frame::Named;

IntervalBox::IntervalBox(const ScopeWording& wording) : decimals_(wording.interval_decimals) {
  connect(this, &QLineEdit::textEdited, this, &IntervalBox::CheckText);
}

void IntervalBox::ShowSeconds(double seconds) {
  if (isModified()) return;
  accepted_s_ = seconds;
  ShowAccepted();
}

std::optional<double> IntervalBox::TakeTyped() {
  if (!isModified()) return std::nullopt;
  setModified(false);
  return frame::TypedNumber(*this);
}

void IntervalBox::CheckText() {
  constexpr int kLongestText = 249;
  constexpr double kAfterLongerTextS = 0.001;
  const QString typed = text().trimmed();
  if (typed.startsWith('-') || !platform::IsStartOfNumber(typed)) {
    ShowAccepted();
    setModified(true);
  } else {
    accepted_s_ = typed.size() > kLongestText ? kAfterLongerTextS : frame::TypedNumber(*this).value_or(accepted_s_);
  }
}

void IntervalBox::ShowAccepted() {
  setText(QString::number(accepted_s_, 'f', decimals_));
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
