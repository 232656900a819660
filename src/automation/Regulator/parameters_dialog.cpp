#include "automation/Regulator/parameters_dialog.h"

#include <QLabel>
#include <QRadioButton>
#include <algorithm>

#include "automation/Regulator/output.h"
#include "frame/config_file.h"
#include "frame/controls.h"
#include "frame/dialog_buttons.h"
#include "measurements/common/controls.h"
#include "platform/text.h"

namespace qelora::regulator {
namespace {

using frame::Named;
using S = Settings;
using Row = std::initializer_list<QWidget*>;

/// A row of fewer than three controls lets its last one take the rest.
QGroupBox* NewGroup(const QString& title, std::initializer_list<Row> rows) {
  constexpr int kColumns = 3;
  auto* group = new QGroupBox(title);
  auto* grid = new QGridLayout(group);
  for (int line = 0; const Row& row : rows) {
    for (int column = 0; QWidget * control : row) {
      grid->addWidget(control, line, column, 1, column + 1 == std::ssize(row) ? kColumns - column : 1);
      ++column;
    }
    ++line;
  }
  grid->setColumnStretch(1, 1);
  return group;
}

}  // namespace

ParametersDialog::ParametersDialog(const Settings& settings, const frame::AwaitedChannel& input,
                                   dataport::CDataportCtrl& port, QWidget* parent)
    : QDialog(parent),
      settings_(settings),
      input_(input),
      port_(port),
      channels_(frame::ChannelList::Read(port)),
      has_lines_(port.GetDigOutEnable(0) >= 0),
      has_pwm_(port.GetPWMEnable(0) == 1),
      profile_(new ProfileEditor(platform::ReadField(settings.profile_name))) {
  setWindowTitle("Настройка параметров регулятора");
  Validate(settings_, input_, channels_);
  input_.Follow(settings_.input_channel, settings_.input_channel_id, channels_);
  if (!has_lines_) settings_.output_digital = 0;

  auto* grid = new QGridLayout(this);
  grid->addWidget(NewInputGroup(), 0, 0);
  grid->addWidget(NewOutputGroup(), 1, 0, 2, 1);
  grid->addWidget(NewPidGroup(), 0, 1, 2, 1);
  grid->addWidget(NewSetValueGroup(), 0, 2, 3, 1);
  grid->addWidget(frame::NewDialogButtons(*this), 3, 0, 1, 3);
  grid->setRowStretch(2, 1);
  Refresh();
}

QGroupBox* ParametersDialog::NewInputGroup() {
  auto* input = Named(new QComboBox, "input", "Входной аналоговый канал");
  input->addItems(channels_.Names());
  input->setCurrentIndex(InputIndex());
  input->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
  connect(input, &QComboBox::activated, this, [this](int channel) {
    input_.Choose(channel, channels_);
    settings_.input_channel = channel;
    settings_.input_channel_id = channels_[channel].id;
    Refresh();
  });
  return NewGroup(
      "Входной канал",
      {{input},
       {new QLabel("Коридор допуска"),
        NewNumber("tolerance", "Коридор допуска для 2-позиционного регулятора", &S::tolerance), NewUnitLabel()},
       {new QLabel("Длительность истории"),
        NewNumber("history_length", "Длительность отображаемого графика", &S::history_length_s), new QLabel("с")}});
}

QGroupBox* ParametersDialog::NewOutputGroup() {
  const auto is_analogue = [this] { return !settings_.output_digital; };
  const auto has_duty = [this] { return settings_.pwm != 0; };
  const auto has_wave = [=, this] { return has_duty() || (is_analogue() && settings_.amplitude_modulation); };
  const auto level = [this](const char* name, const char* hint, PackedDouble S::*field, double digital_level) {
    return NewNumber(name, hint, field, [=, this](double typed) { return LimitLevel(typed, digital_level); });
  };
  return NewGroup(
      "Выходной канал",
      {{EnabledIf([this] { return has_lines_; },
                  NewChoice("digital", "Цифровой", "Выходной цифровой канал", &S::output_digital, 1)),
        EnabledIf([this] { return port_.MaxQuanChanDac() > 0; },
                  NewChoice("analogue", "Аналоговый", "Выходной аналоговый канал", &S::output_digital, 0))},
       {NewOutputList()},
       {new QLabel("Выходной сигнал"), NewCheck("invert", "Инверсный", "Инверсия выходного сигнала", &S::invert)},
       {new QLabel("Макс."), level("out_max", "Максимальный выходной уровень", &S::out_max, kLineHigh),
        new QLabel("мВ")},
       {new QLabel("Мин."), level("out_min", "Минимальный выходной уровень", &S::out_min, kLineLow), new QLabel("мВ")},
       {EnabledIf(is_analogue, NewCheck("modulation", "Амплитудная модуляция", {}, &S::amplitude_modulation, &S::pwm))},
       {NewCheck("pwm", "ШИМ", "Включает режим ШИМ-модулятора", &S::pwm, &S::amplitude_modulation),
        EnabledIf(has_duty, NewCheck("three_phase", "3-х фазный ШИМ", "Включает режим 3-канального ШИМ-модулятора",
                                     &S::three_phase_pwm))},
       {new QLabel("Частота заполнения"),
        EnabledIf(has_wave, NewNumber("frequency", "Несущая частота ШИМ-модулятора", &S::pwm_frequency,
                                      [](double typed) { return std::max(typed, 0.1); })),
        new QLabel("Гц")},
       {new QLabel("Макс. коэффициент"),
        EnabledIf(has_duty, NewNumber("duty_max", "Максимальная скважность ШИМ-модулятора", &S::duty_max)),
        new QLabel("%")},
       {new QLabel("Мин. коэффициент"),
        EnabledIf(has_duty, NewNumber("duty_min", "Минимальная скважность ШИМ-модулятора", &S::duty_min)),
        new QLabel("%")}});
}

QGroupBox* ParametersDialog::NewPidGroup() {
  const auto term = [this](const char* name, const char* text, std::int32_t S::*on) {
    return EnabledIf([this] { return settings_.pid_mode != 0; }, NewCheck(name, text, {}, on));
  };
  const auto factor = [this](const char* name, const char* hint, std::int32_t S::*on, PackedDouble S::*field) {
    return EnabledIf([this, on] { return settings_.pid_mode && settings_.*on; }, NewNumber(name, hint, field));
  };
  return NewGroup(
      "Режим ПИД-регулятора",
      {{NewCheck("pid", "Включить", "Включает режим ПИД-регулятора", &S::pid_mode)},
       {term("use_p", "КП", &S::use_p), factor("kp", "Коэфициент пропорциональный", &S::use_p, &S::kp)},
       {term("use_i", "КИ", &S::use_i), factor("ki", "Коэфициент интегральный (по умолчанию 0.2)", &S::use_i, &S::ki)},
       {term("use_d", "КД", &S::use_d),
        factor("kd", "Коэфициент дифференциальный (по умолчанию 1.25)", &S::use_d, &S::kd)},
       {new QLabel("Тк"), NewNumber("tk", "Период квантования в сек", &S::tk)}});
}

QGroupBox* ParametersDialog::NewSetValueGroup() {
  refreshers_.push_back([this] { profile_->SetUnit(InputUnit()); });
  return NewGroup(
      "Задаваемый профиль",
      {{NewChoice("hold", "Удерживать уровень", "Работа по постоянному уровню", &S::hold_level, 1),
        EnabledIf([this] { return settings_.hold_level != 0; },
                  NewNumber("set_value", "Заданный уровень", &S::set_value)),
        NewUnitLabel()},
       {NewChoice("follow", "Исполнять профиль", "Работа по заданному профилю из файла", &S::hold_level, 0)},
       {EnabledIf([this] { return !settings_.hold_level; }, profile_)}});
}

QComboBox* ParametersDialog::NewOutputList() {
  constexpr int kFirstPwmLine = 11;
  auto* list = Named(new QComboBox, "output", "Выходной аналоговый или цифровой канал");
  connect(list, &QComboBox::activated, this, [this](int channel) { settings_.output_channel = channel; });
  refreshers_.push_back([this, list] {
    const auto fill = [&](const char* name, int first, int count) {
      QStringList items;
      for (int i = 0; i < count; ++i) items << QString("%1 %2").arg(name).arg(first + i);
      // A list that is just being opened must keep its items.
      if (list->count() != items.size() || list->itemText(0) != items.value(0)) {
        list->clear();
        list->addItems(items);
      }
      list->setCurrentIndex(settings_.output_channel);
    };
    switch (settings_.output_kind()) {
      case OutputKind::kDac:
        return fill("Генератор", 1, port_.MaxQuanChanDac());
      case OutputKind::kLine:
        return fill("Бит", 0, kDigitalLines);
      case OutputKind::kPwm:
        return fill("Бит", kFirstPwmLine, kPwmChannels);
    }
  });
  return list;
}

QWidget* ParametersDialog::NewNumber(const char* name, const QString& hint, PackedDouble Settings::*field,
                                     std::function<double(double)> limit) {
  constexpr int kWidth = 84;
  auto* box = Named(new QLineEdit, name, hint);
  box->setFixedWidth(kWidth);
  measurements::OnNumberTyped(box, [this, field, limit](std::optional<double> typed) {
    if (typed) settings_.*field = limit(*typed);
    Refresh();
  });
  refreshers_.push_back(
      [this, box, field] { measurements::ShowUnlessTyping(*box, FormatParameter(settings_.*field)); });
  return box;
}

QWidget* ParametersDialog::NewCheck(const char* name, const QString& text, const QString& hint,
                                    std::int32_t Settings::*field, std::int32_t Settings::*excluded) {
  QCheckBox* box = measurements::NewSwitch(name, text, hint, [this, field, excluded](bool checked) {
    settings_.*field = checked;
    if (excluded) settings_.*excluded = 0;
    Refresh();
  });
  refreshers_.push_back([this, box, field] { box->setChecked(settings_.*field); });
  return box;
}

QWidget* ParametersDialog::NewChoice(const char* name, const QString& text, const QString& hint,
                                     std::int32_t Settings::*field, int value) {
  auto* button = Named(new QRadioButton(text), name, hint);
  connect(button, &QRadioButton::clicked, this, [this, field, value] {
    settings_.*field = value;
    Refresh();
  });
  refreshers_.push_back([this, button, field, value] { button->setChecked(settings_.*field == value); });
  return button;
}

QWidget* ParametersDialog::NewUnitLabel() {
  auto* label = new QLabel;
  refreshers_.push_back([this, label] { label->setText(InputUnit()); });
  return label;
}

int ParametersDialog::InputIndex() const {
  const int index = settings_.input_channel;
  return channels_[index].id == settings_.input_channel_id ? index : -1;
}

QString ParametersDialog::InputUnit() const {
  return channels_[InputIndex()].unit;
}

QWidget* ParametersDialog::EnabledIf(Condition condition, QWidget* control) {
  refreshers_.push_back([condition = std::move(condition), control] { control->setEnabled(condition()); });
  return control;
}

double ParametersDialog::LimitLevel(double level, double digital_level) const {
  if (settings_.output_digital) return digital_level;
  const std::optional<double> limit = DacLevelLimit(port_, settings_.output_channel);
  return limit ? std::clamp(level, -*limit, *limit) : level;
}

void ParametersDialog::Refresh() {
  if (settings_.output_digital && !has_pwm_) settings_.pwm = 0;
  Validate(settings_, input_, channels_);
  for (const std::function<void()>& refresh : refreshers_) refresh();
}

void ParametersDialog::accept() {
  setFocus();  // which commits the box that is being typed in
  platform::WriteField(settings_.profile_name, profile_->FileName());
  const auto confirm = [this](const char* question) { return frame::Confirm(this, windowTitle(), question); };
  if (!settings_.hold_level && profile_->FileName().isEmpty() && !confirm("Файл профиля не задан!\nВыйти так?")) return;
  if (profile_->IsChanged() && !confirm("Файл профиля был изменен!\nВыйти без сохранения?")) return;
  QDialog::accept();
}

}  // namespace qelora::regulator
