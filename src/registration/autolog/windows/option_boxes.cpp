#include "registration/autolog/windows/option_boxes.h"

#include <QLabel>

#include "registration/autolog/windows/form_parts.h"

namespace qelora::autolog {

SwitchedBox::SwitchedBox(const QString& title, const QString& switch_text, bool is_on)
    : QGroupBox(title), switch_(new QCheckBox(switch_text)) {
  auto* fields = new QWidget;
  form_->setContentsMargins({});
  fields->setLayout(form_);
  fields->setEnabled(is_on);
  switch_->setChecked(is_on);
  connect(switch_, &QCheckBox::toggled, fields, &QWidget::setEnabled);
  auto* layout = new QVBoxLayout(this);
  layout->addWidget(switch_);
  layout->addWidget(fields);
}

GeneratorBox::GeneratorBox(const DacFacts& dac, const RecordingPlan& plan)
    : SwitchedBox("Генерация сигнала", "Включать генератор синуса", plan.generates),
      dac_(dac),
      frequency_(AddField("Частота, Гц", "generator_hz", &Sine::hz, plan.sine)),
      level_(AddField("Уровень СКЗ, мВ", "generator_level", &Sine::rms_mv, plan.sine)),
      offset_(AddField("Смещение, мВ", "generator_offset", &Sine::offset_mv, plan.sine)) {}

void GeneratorBox::Store(RecordingPlan& plan) const {
  plan.generates = switch_->isChecked();
  plan.sine = {frequency_->Value(), level_->Value(), offset_->Value()};
}

NumberEdit* GeneratorBox::AddField(const QString& label, const QString& name, double Sine::*field, const Sine& sine) {
  auto* edit = new NumberEdit(name, [this, field](double value) {
    return PlayableSine({value, value, value}, dac_).*field;
  });
  const double value = PlayableSine(sine, dac_).*field;
  edit->Show(value, platform::FormatNumber(u"%f", value));
  form_->addRow(label, edit);
  return edit;
}

LevelWatchBox::LevelWatchBox(const RecorderSetup& setup, const RecordingPlan::LevelWatch& watch)
    : SwitchedBox("Превышение уровня", "Отслеживать уровень", watch.is_on),
      level_(new NumberEdit("watch_level", [this, &setup](double level) {
        const double max_level = std::abs(setup.Channel(channel_->currentIndex()).max_level);
        return std::clamp(level, -max_level, max_level);
      })) {
  QStringList bits;
  for (int line = 0; line < std::min(setup.digital_lines, 32); ++line) {
    if (setup.output_enable_mask >> line & 1) bits << QString::number(line + 1);
  }
  FillList(*channel_, setup.ChannelNames(), watch.channel);
  FillList(*direction_, {"Выше", "Ниже"}, watch.is_below);
  FillList(*bit_, bits, bits.indexOf(QString::number(watch.output_bit + 1)));
  FillList(*active_level_, {"0 В", "3.3 В"}, watch.active_level);
  level_->SetValue(watch.level);

  auto* threshold_label = new QLabel;
  const auto follow_channel = [this, threshold_label, &setup] {
    threshold_label->setText("Порог, " + setup.Channel(channel_->currentIndex()).calibration.unit);
    level_->ApplyLimit();
  };
  follow_channel();
  connect(channel_, &QComboBox::currentIndexChanged, this, follow_channel);
  form_->addRow("Канал", channel_);
  form_->addRow("Выше/ниже уровня", direction_);
  form_->addRow(threshold_label, level_);
  form_->addRow("Номер бита", bit_);
  form_->addRow("Активный уровень", active_level_);
}

RecordingPlan::LevelWatch LevelWatchBox::Watch() const {
  return {switch_->isChecked(), std::max(channel_->currentIndex(), 0), direction_->currentIndex(),
          level_->Value(),      bit_->currentText().toInt() - 1,       active_level_->currentIndex()};
}

}  // namespace qelora::autolog
