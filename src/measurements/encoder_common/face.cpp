#include "measurements/encoder_common/face.h"

#include <QLabel>
#include <QPushButton>
#include <algorithm>
#include <cmath>
#include <limits>

#include "activex/common/number_entry.h"
#include "frame/controls.h"
#include "frame/spin_box.h"
#include "platform/numbers.h"

namespace qelora::encoder {
namespace {

using frame::Named;
using measurements::kUnitHint;
using measurements::NewReadout;

/// The arrows stop at a million; typing does not.
class ResolutionBox : public frame::SpinBox<QSpinBox> {
 public:
  ResolutionBox() { setRange(1, std::numeric_limits<int>::max()); }

 protected:
  StepEnabled stepEnabled() const override {
    constexpr int kLastStep = 1'000'000;
    return QSpinBox::stepEnabled().setFlag(StepUpEnabled, value() < kLastStep);
  }

  bool event(QEvent* event) override {
    if (event->type() == QEvent::ToolTip) {
      setToolTip(lineEdit()->underMouse() ? "Количество меток на единицу измерения"
                                          : "Увеличение/уменьшение разрешения");
    }
    return QSpinBox::event(event);
  }
};

}  // namespace

Face::Face(dataport::CDataportCtrl& port, const Wording& wording)
    : wording_(wording),
      position_(NewReadout("position", kPositionName)),
      position_unit_(NewReadout("position_unit", kUnitHint)),
      speed_(NewReadout("speed", kSpeedName)),
      speed_unit_(NewReadout("speed_unit", kUnitHint)),
      unit_(Named(new QComboBox, "unit", kUnitHint)),
      resolution_(Named(new ResolutionBox, "resolution")),
      upper_threshold_(NewThresholdBox(kSetUpperThreshold, "upper_threshold", "Верхний порог")),
      lower_threshold_(NewThresholdBox(kSetLowerThreshold, "lower_threshold", "Нижний порог")) {
  for (const char* unit : kUnits) unit_->addItem(unit);
  unit_->setEditable(true);
  unit_->setInsertPolicy(QComboBox::NoInsert);
  unit_->setCompleter(nullptr);
  unit_->lineEdit()->setMaxLength(std::size(Parameters{}.unit) - 1);
  connect(unit_, &QComboBox::editTextChanged, this, &Face::UnitEdited);
  connect(resolution_, &QSpinBox::valueChanged, this, [this](int marks) { Send(kSetResolution, marks); });

  QGridLayout* whole = measurements::LayOutMeter(
      this, {{position_, position_unit_}, {speed_, speed_unit_}},
      {NewSwitch(kSetPublishPosition, "publish_position", kPositionName, "Включается виртуальный канал перемещения"),
       NewSwitch(kSetPublishSpeed, "publish_speed", kSpeedName, "Включается виртуальный канал скорости"),
       NewResetButton()});
  whole->addLayout(NewInputRow(port), 1, 0, 1, 2);
  whole->addLayout(NewSettingsGrid(), 2, 0, 1, 2);
  ClearValues();
}

void Face::ShowParameters(const Parameters& parameters) {
  for (int input = 0; input < kInputCount; ++input) inputs_[input]->SetChannel(parameters.channels[input]);
  inputs_[kPhaseB]->SetInUse(parameters.use_b);
  inputs_[kMark]->SetInUse(parameters.use_mark);
  for (const auto& [command, field] : kSwitches) switches_.at(command)->setChecked(parameters.*field);
  switches_.at(kSetInvert)->setEnabled(parameters.use_b);

  if (resolution_->value() != parameters.resolution) resolution_->setValue(parameters.resolution);
  if (unit_->currentText() != parameters.PositionUnit()) unit_->setEditText(parameters.PositionUnit());
  position_unit_->SetText(" " + parameters.PositionUnit());
  speed_unit_->SetText(parameters.SpeedUnit());

  upper_threshold_->setEnabled(!parameters.auto_threshold);
  lower_threshold_->setEnabled(!parameters.auto_threshold);
  ShowThresholds(parameters.upper_threshold, parameters.lower_threshold, wording_.threshold_format);
}

void Face::ShowValues(double position, double speed) {
  position_->SetText(std::isnan(position) ? "No Data" : wording_.format_value(position));
  speed_->SetText(wording_.format_value(speed));
}

void Face::ClearValues() {
  position_->SetText(measurements::kNoValueText);
  speed_->SetText(measurements::kNoValueText);
}

void Face::ShowMeasuredThresholds(float upper, float lower) {
  ShowThresholds(upper, lower, u"%.3g");
}

QLayout* Face::NewInputRow(dataport::CDataportCtrl& port) {
  const struct {
    QWidget* title;
    const char* name;
    const char* hint;
  } columns[kInputCount] = {
      {new QLabel("Фаза А"), "phase_a", "Выберите канал для измерения (фазы А)"},
      {NewSwitch(kSetUseB, "use_b", wording_.use_b, "Подключение фазы В от датчика"), "phase_b",
       "Выберите канал для фазы В"},
      {NewSwitch(kSetUseMark, "use_mark", "Метка 0", "Подключение реперной метки 0 от датчика"), "mark",
       "Выберите канал для метки 0"},
  };
  auto* grid = new QGridLayout;
  for (int input = 0; input < kInputCount; ++input) {
    const auto& [title, name, hint] = columns[input];
    inputs_[input] = new measurements::ChannelBox(port, name, hint, measurements::kLevelHint);
    connect(inputs_[input], &measurements::ChannelBox::ChannelPicked, this,
            [this, input](int channel) { Send(kSetChannelA + input, channel); });
    grid->addWidget(title, 0, input);
    grid->addWidget(inputs_[input], 1, input, Qt::AlignTop);
    grid->setColumnStretch(input, 1);
  }
  return grid;
}

QLayout* Face::NewSettingsGrid() {
  auto* grid = new QGridLayout;
  grid->addWidget(new QLabel(kUnitHint), 0, 0);
  grid->addWidget(unit_, 0, 1);
  grid->addWidget(NewSwitch(kSetInvert, "invert", "Инверсия", "Изменение направления приращения"), 0, 2);
  grid->addWidget(new QLabel("Разрешение меток / е.и."), 1, 0);
  grid->addWidget(resolution_, 1, 1);
  grid->addWidget(
      NewSwitch(kSetAutoThreshold, "auto_threshold", wording_.auto_threshold, "Автоматическая установка порога"), 2, 0);
  grid->addWidget(upper_threshold_, 2, 1);
  grid->addWidget(lower_threshold_, 2, 2);
  for (int column = 0; column < grid->columnCount(); ++column) grid->setColumnStretch(column, 1);
  return grid;
}

QWidget* Face::NewResetButton() {
  auto* button = Named(new QPushButton("Сброс"), "reset", "Обнуление счетчика оборотов");
  connect(button, &QPushButton::clicked, this, [this] { Send(kReset); });
  return button;
}

QCheckBox* Face::NewSwitch(Command command, const char* name, const QString& text, const QString& hint) {
  return switches_[command] =
             measurements::NewSwitch(name, text, hint, [this, command](bool on) { Send(command, on); });
}

QLineEdit* Face::NewThresholdBox(Command command, const char* name, const QString& hint) {
  auto* box = Named(new QLineEdit, name, hint);
  measurements::OnNumberTyped(box, [this, command](std::optional<double> threshold) {
    if (threshold) Send(command, *threshold);
  });
  activex::RestrictToNumber(box);
  return box;
}

void Face::ShowThresholds(float upper, float lower, QStringView format) {
  measurements::ShowUnlessTyping(*upper_threshold_, platform::FormatNumber(format, upper));
  measurements::ShowUnlessTyping(*lower_threshold_, platform::FormatNumber(format, lower));
}

void Face::Send(int command, double value) {
  emit Commanded({.code = command, .value = value, .text = {}, .array = {}});
}

}  // namespace qelora::encoder
