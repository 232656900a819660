// The tachometer's window.

#include <QLabel>
#include <QPushButton>

#include "frame/controls.h"
#include "measurements/rpmgauge/main_dialog.h"
#include "platform/saturated.h"

namespace qelora::rpmgauge {
namespace {

using frame::Named;
using measurements::NumberBox;

constexpr int kDialSize = 176;
constexpr int kCounterHeight = 30;
constexpr int kCounterUnitWidth = 44;
constexpr int kTightSpacing = 3;
constexpr char kUnitsHint[] = "Единица измерения частоты вращения";

QWidget* NewFractionBar() {
  auto* bar = new QFrame;
  bar->setFrameStyle(QFrame::HLine | QFrame::Plain);
  return bar;
}

}  // namespace

void MainDialog::LayOut() {
  dial_ = Named(new activex::CTachoctlCtrl, "dial", "Частота вращения");
  dial_->setFixedSize(kDialSize, kDialSize);
  channel_ = new measurements::ChannelBox(port(), "channel", "Задание канала для измерения", measurements::kLevelHint);
  ConnectChannelBox(channel_, &Settings::channel, &Settings::channel_id);

  auto* column = new QVBoxLayout;
  column->addLayout(NewCounterRow());
  column->addLayout(NewGearTrain());
  column->addLayout(NewOptions());
  auto* left = new QVBoxLayout;
  left->addWidget(dial_);
  left->addWidget(count_channel_);
  auto* face = new QHBoxLayout(this);
  face->addLayout(left);
  face->addLayout(column, 1);
}

QLayout* MainDialog::NewCounterRow() {
  counter_ = measurements::NewReadout("counter", "Счетчик оборотов");
  activex::CNumviewCtrl* unit = measurements::NewReadout("counter_unit", kUnitsHint, " об. ");
  unit->setFixedWidth(kCounterUnitWidth);
  auto* reset = Named(new QPushButton("Сброс"), "reset", "Обнуление счетчика оборотов");
  connect(reset, &QPushButton::clicked, this, [this] { RequestApply(CollectedSettings()); });

  auto* row = new QHBoxLayout;
  for (activex::CNumviewCtrl* readout : {counter_, unit}) {
    readout->SetBackColor(activex::kButtonFace);
    readout->setFixedHeight(kCounterHeight);
    row->addWidget(readout);
  }
  row->addWidget(reset);
  row->setStretch(0, 1);
  return row;
}

QLayout* MainDialog::NewGearTrain() {
  auto* train = new QGridLayout;
  train->setVerticalSpacing(1);
  train->setHorizontalSpacing(kTightSpacing);
  for (int pair = 0; pair < kGearPairs; ++pair) {
    gears_[pair] = {
        NewTeethBox(pair, &GearPair::driving_teeth, "driving", "Количество зубьев ведущей шестеренки зубчатой пары"),
        NewTeethBox(pair, &GearPair::driven_teeth, "driven", "Количество зубьев ведомой шестеренки зубчатой пары")};
    const int column = 2 * pair;
    if (pair > 0) train->addWidget(new QLabel("X"), 0, column - 1, 3, 1);
    train->addWidget(gears_[pair].driving, 0, column);
    train->addWidget(NewFractionBar(), 1, column);
    train->addWidget(gears_[pair].driven, 2, column);
    train->setColumnStretch(column, 1);
  }
  ratio_ = Named(new QLineEdit, "ratio", "Передаточное число");
  ratio_->setReadOnly(true);
  ratio_->setFocusProxy(channel_->findChild<QComboBox*>());
  ratio_->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed);
  const int last_column = train->columnCount();
  train->addWidget(ratio_, 0, last_column, 3, 1, Qt::AlignVCenter);
  train->setColumnStretch(last_column, 2);
  return train;
}

QLayout* MainDialog::NewOptions() {
  upper_threshold_ = NewThresholdBox(&Settings::upper_threshold, "upper_threshold", "Верхний порог");
  lower_threshold_ = NewThresholdBox(&Settings::lower_threshold, "lower_threshold", "Нижний порог");
  auto_threshold_ =
      NewCheckBox(&Settings::auto_threshold, "auto_threshold", "Авто порог", "Автоматическая установка порога");
  count_channel_ = NewCheckBox(&Settings::count_channel, "count_channel", "Вирт. канал оборотов",
                               "Создавать виртуальный канал количества оборотов");

  multiplier_ = Named(new QComboBox, "multiplier", "Задание множителя");
  for (const int multiplier : kMultipliers) multiplier_->addItem(QString("x %1").arg(multiplier), multiplier);
  connect(multiplier_, &QComboBox::activated, this,
          [this](int index) { Edit([&](Settings& s) { s.multiplier = kMultipliers[index]; }); });
  units_ = Named(new QComboBox, "units", kUnitsHint);
  units_->addItems({UnitsText(Units::kPerMinute), UnitsText(Units::kPerSecond)});
  ConnectField(units_, &QComboBox::activated, &Settings::units);

  auto* options = new QGridLayout;
  options->addWidget(auto_threshold_, 0, 0);
  options->addWidget(upper_threshold_, 0, 1);
  options->addWidget(lower_threshold_, 0, 2);
  options->addWidget(new QLabel("Множитель"), 1, 0);
  options->addWidget(multiplier_, 1, 1);
  options->addWidget(units_, 1, 2);
  options->addWidget(channel_, 2, 0, 1, 3);
  return options;
}

NumberBox* MainDialog::NewTeethBox(int pair, std::int32_t GearPair::*teeth, const QString& name, const QString& hint) {
  auto* box = new NumberBox(name + QString::number(pair + 1), hint, 0, [=, this](double number) {
    Edit([&](Settings& s) { s.gears[pair].*teeth = platform::Saturated<int>(number); });
  });
  box->setAlignment(Qt::AlignCenter);
  return box;
}

NumberBox* MainDialog::NewThresholdBox(float Settings::*threshold, const QString& name, const QString& hint) {
  return new NumberBox(name, hint, 3, [=, this](double level) { Edit([&](Settings& s) { s.*threshold = level; }); });
}

QCheckBox* MainDialog::NewCheckBox(std::int32_t Settings::*flag, const char* name, const QString& text,
                                   const QString& hint) {
  return measurements::NewSwitch(name, text, hint, [=, this](bool on) { Edit([&](Settings& s) { s.*flag = on; }); });
}

void MainDialog::ShowSettings() {
  const Settings& shown = settings();
  setWindowTitle(QString(kProgram.title) + " - " + channels()[shown.channel].Title());
  channel_->SetChannel(shown.channel);
  for (int pair = 0; pair < kGearPairs; ++pair) {
    gears_[pair].driving->SetValue(shown.gears[pair].driving_teeth);
    gears_[pair].driven->SetValue(shown.gears[pair].driven_teeth);
  }
  ratio_->setText(QString::asprintf(" = %7.3f", shown.ratio));
  auto_threshold_->setChecked(shown.auto_threshold);
  upper_threshold_->setEnabled(!shown.auto_threshold);
  lower_threshold_->setEnabled(!shown.auto_threshold);
  count_channel_->setChecked(shown.count_channel);
  multiplier_->setCurrentIndex(multiplier_->findData(shown.multiplier));
  units_->setCurrentIndex(static_cast<int>(shown.units));
  dial_->SetMultiplier(shown.multiplier);
  ShowCountAndThresholds();
}

void MainDialog::ShowCountAndThresholds() {
  counter_->SetText(has_reading_ ? QString::asprintf("%11.1f", settings().revolutions) : measurements::kNoValueText);
  upper_threshold_->SetValue(settings().upper_threshold);
  lower_threshold_->SetValue(settings().lower_threshold);
}

}  // namespace qelora::rpmgauge
