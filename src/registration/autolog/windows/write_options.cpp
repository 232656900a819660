#include "registration/autolog/windows/write_options.h"

#include <QCheckBox>
#include <QGroupBox>
#include <QRadioButton>

#include "frame/dialog_buttons.h"
#include "registration/autolog/windows/form_parts.h"

namespace qelora::autolog {

Write_Options::Write_Options(std::uint16_t options, QWidget* parent) : QDialog(parent) {
  setWindowTitle("Настройка работы с данными");
  auto* layout = new QVBoxLayout(this);
  layout->addWidget(NewChoices("Ожидание копирования данных",
                               {{"Отключено", 0}, {"по USB", kWaitsForUsb}, {"по Ethernet", kWaitsForEthernet}},
                               options));
  layout->addWidget(NewChoices(
      "Разбивка файлов",
      {{"Разбивка по суткам", kSplitsByDay}, {"Разбивка по часу", kSplitsByHour}, {"Без разбивки", 0}}, options));
  for (const auto& [text, bit] :
       {Choice{"Замена старых файлов", kReplacesOldFiles}, Choice{"Непрерывная запись", kRecordsContinuously}}) {
    AddButton(new QCheckBox(text), bit, options & bit, *layout);
  }
  layout->addWidget(frame::NewDialogButtons(*this, "OK", "Отмена"));
  setMinimumWidth(fontMetrics().horizontalAdvance(windowTitle()) * 2);
}

std::uint16_t Write_Options::Options() const {
  std::uint16_t options = 0;
  for (const auto& [button, bit] : buttons_) options |= button->isChecked() ? bit : 0;
  return options;
}

QWidget* Write_Options::NewChoices(const QString& title, std::initializer_list<Choice> choices, std::uint16_t options) {
  auto* group = new QGroupBox(title);
  auto* layout = new QVBoxLayout(group);
  const bool has_any = std::ranges::any_of(choices, [&](const Choice& choice) { return options & choice.bit; });
  for (const auto& [text, bit] : choices) {
    // A file may have two of a group's bits, and keeps them until the user chooses.
    auto* button = new QRadioButton(text);
    button->setAutoExclusive(false);
    AddButton(button, bit, bit != 0 ? options & bit : !has_any, *layout);
    connect(button, &QRadioButton::clicked, group, [group, button] {
      for (auto* each : group->findChildren<QRadioButton*>()) each->setChecked(each == button);
    });
  }
  return group;
}

void Write_Options::AddButton(QAbstractButton* button, std::uint16_t bit, bool is_checked, QBoxLayout& layout) {
  button->setChecked(is_checked);
  layout.addWidget(button);
  buttons_.emplace_back(button, bit);
}

}  // namespace qelora::autolog
