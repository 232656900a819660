#include "measurements/straingauge/parameters_dialog.h"

#include <QFormLayout>

#include "activex/common/number_entry.h"
#include "frame/controls.h"
#include "frame/dialog_buttons.h"
#include "platform/numbers.h"
#include "platform/text.h"

namespace qelora::straingauge {
namespace {

using frame::Named;
using frame::TypedNumber;

constexpr int kLongestUnit = 99;

QString SmoothingText(double milliseconds) {
  return platform::FormatNumber(u"%.1f", milliseconds);
}

}  // namespace

Param::Param(const Settings& settings, const double& live_reading, QWidget* parent)
    : QDialog(parent),
      unit_(Named(new QLineEdit, "unit_text")),
      relative_(Named(new QCheckBox("Относительные"), "relative")),
      alternating_current_(Named(new QCheckBox("Переменный ток"), "alternating_current")),
      smoothing_(Named(new QLineEdit, "smoothing")),
      invert_(Named(new QCheckBox("Инверсия показаний (знак)"), "invert")),
      transducer_(Named(new QRadioButton("Тензодатчик"), "transducer")),
      gauge_(Named(new QRadioButton("Тензорезистор"), "gauge")),
      transducer_group_(new QGroupBox("Характеристики тензодатчика")),
      sensitivity_(Named(new QLineEdit, "sensitivity")),
      range_(Named(new QLineEdit, "range")),
      calibration_(
          new CalibrationEditor(settings.use_table, platform::ReadField(settings.calibration_file), live_reading)) {
  setWindowTitle("Настройка параметров измерителя");
  unit_->setMaxLength(kLongestUnit);
  for (QLineEdit* box : {sensitivity_, range_}) activex::RestrictToNumber(box);
  activex::ExpectEntry(smoothing_);
  LayOut();
  connect(unit_, &QLineEdit::textChanged, calibration_, &CalibrationEditor::SetUnit);
  connect(transducer_, &QRadioButton::toggled, this, &Param::EnableForSensorKind);
  connect(smoothing_, &QLineEdit::editingFinished, this, [this, previous = settings.smoothing_ms] {
    smoothing_->setText(SmoothingText(TypedNumber(*smoothing_).value_or(previous)));
  });
  ShowSettings(settings);
}

void Param::StoreIn(Settings& settings) const {
  platform::WriteField(settings.unit, unit_->text());
  platform::WriteField(settings.calibration_file, calibration_->FileName());
  settings.use_table = calibration_->UsesTable();
  settings.relative = relative_->isChecked();
  settings.alternating_current = alternating_current_->isChecked();
  settings.invert = invert_->isChecked();
  settings.sensor_kind = transducer_->isChecked() ? SensorKind::kTransducer : SensorKind::kGauge;
  settings.smoothing_ms = TypedNumber(*smoothing_).value_or(settings.smoothing_ms);
  settings.sensitivity_mv_per_v = TypedNumber(*sensitivity_).value_or(settings.sensitivity_mv_per_v);
  settings.range = TypedNumber(*range_).value_or(settings.range);
}

void Param::accept() {
  if (calibration_->MayLeave()) QDialog::accept();
}

void Param::LayOut() {
  auto* whole = new QGridLayout(this);
  whole->addLayout(NewSensorColumn(), 0, 0);
  whole->addWidget(calibration_, 0, 1);
  whole->addWidget(frame::NewDialogButtons(*this), 1, 0, 1, 2);
  whole->setColumnStretch(1, 1);
}

QLayout* Param::NewSensorColumn() {
  auto* unit_group = new QGroupBox("Единица измерения");
  (new QVBoxLayout(unit_group))->addWidget(unit_);

  auto* measuring_group = new QGroupBox("Измерения");
  auto* measuring = new QFormLayout(measuring_group);
  measuring->addRow(relative_);
  measuring->addRow(alternating_current_);
  measuring->addRow("Сглаживание, мс", smoothing_);
  measuring->addRow(invert_);

  auto* kinds = new QHBoxLayout;
  kinds->addWidget(transducer_);
  kinds->addWidget(gauge_);

  auto* rating = new QFormLayout(transducer_group_);
  rating->addRow("Чувствительность мВ/В", sensitivity_);
  rating->addRow("Предел измерений", range_);
  range_->setMinimumWidth(range_->sizeHint().width());  // A narrower box would show only the decimals.

  auto* column = new QVBoxLayout;
  column->addWidget(unit_group);
  column->addWidget(measuring_group);
  column->addLayout(kinds);
  column->addWidget(transducer_group_);
  column->addStretch();
  return column;
}

void Param::ShowSettings(const Settings& settings) {
  unit_->setText(platform::ReadField(settings.unit));
  relative_->setChecked(settings.relative);
  alternating_current_->setChecked(settings.alternating_current);
  smoothing_->setText(SmoothingText(settings.smoothing_ms));
  invert_->setChecked(settings.invert);
  (settings.sensor_kind == SensorKind::kTransducer ? transducer_ : gauge_)->setChecked(true);
  sensitivity_->setText(platform::FormatNumber(u"%f", settings.sensitivity_mv_per_v));
  range_->setText(platform::FormatNumber(u"%f", settings.range));
  EnableForSensorKind();
}

void Param::EnableForSensorKind() {
  transducer_group_->setEnabled(transducer_->isChecked());
  calibration_->setEnabled(!transducer_->isChecked());
}

}  // namespace qelora::straingauge
