#include "devices/devhub/pages/dig_port_tab.h"

#include <QBoxLayout>

namespace qelora::devhub {

CDigPortTab::CDigPortTab(converter::device& module) : CTab("Цифровой порт"), module_(module), memento_(module) {
  constexpr std::chrono::milliseconds kRefreshPeriod{500};
  const int lines = std::min(module.digital_lines(), converter::kMostDigitalLines);
  inputs_ = new CCheckGroupBox("input", "Индикация уровня на линии", lines);
  outputs_ = new CCheckGroupBox("output", "Управление состоянием на выходе", lines);
  enables_ = new CCheckGroupBox("enable", "Разрешение/запрет выхода", lines);
  inputs_->setEnabled(false);
  auto* layout = new QVBoxLayout(this);
  for (CCheckGroupBox* group : {inputs_, outputs_, enables_}) {
    layout->addWidget(group);
    connect(group, &CCheckGroupBox::Clicked, this, &CDigPortTab::WriteLines);
  }
  layout->addStretch();
  Refresh();
  refresh_timer_.callOnTimeout(this, &CDigPortTab::Refresh);
  refresh_timer_.start(kRefreshPeriod);
}

void CDigPortTab::Refresh() {
  inputs_->SetFlags(module_.digital_inputs());
  for (const auto& [group, lines] :
       {std::pair(outputs_, module_.digital_outputs()), {enables_, module_.digital_output_enables()}}) {
    group->SetFlags(lines);
    group->setEnabled(lines.has_value());  // While the module is away a click would do nothing.
  }
}

void CDigPortTab::WriteLines(std::uint32_t mask) {
  // The other word may be a program's, which has perhaps changed it since the last refresh.
  if (sender() == outputs_) {
    module_.set_digital_outputs(outputs_->Flags(), mask);
    enables_->SetFlags(module_.digital_output_enables());
  } else {
    module_.set_digital_output_enables(enables_->Flags(), mask);
    outputs_->SetFlags(module_.digital_outputs());
  }
  // Until the next refresh: a line that is not driven is pulled up.
  const std::uint32_t levels = outputs_->Flags() | ~enables_->Flags();
  inputs_->SetFlags((inputs_->Flags() & ~mask) | (levels & mask));
}

}  // namespace qelora::devhub
