#include "generators/common/indicator_group.h"

#include <QGridLayout>
#include <QLabel>

#include "frame/controls.h"

namespace qelora::shaker {
namespace {

constexpr activex::OleColor kDigitColor = 0x40FF40;
constexpr QSize kDisplaySize(104, 25);
constexpr double kLabelScale = 0.85;

}  // namespace

activex::CLampctlCtrl* NewLamp(const IndicatorFormat& format, float value) {
  auto* lamp = new activex::CLampctlCtrl;
  lamp->SetFormat(format.positions, format.decimals);
  lamp->SetLimits(format.min, format.max);
  lamp->SetValue(value);
  lamp->SetClrText(kDigitColor);
  lamp->setFixedSize(kDisplaySize);
  return lamp;
}

IndicatorGroup::IndicatorGroup(const QString& title, QWidget* parent)
    : QGroupBox(title, parent), rows_(new QGridLayout(this)) {
  QFont small = font();
  small.setPointSizeF(small.pointSizeF() * kLabelScale);
  setFont(small);
  rows_->setContentsMargins(4, 3, 4, 3);
  rows_->setVerticalSpacing(2);
  rows_->setColumnStretch(0, 1);
}

activex::CLampctlCtrl* IndicatorGroup::AddIndicator(const QString& label, const QString& name,
                                                    const IndicatorFormat& format) {
  activex::CLampctlCtrl* lamp = AddField(label, name, format, 0);
  lamp->setEnabled(false);
  return lamp;
}

activex::CLampctlCtrl* IndicatorGroup::AddField(const QString& label, const QString& name,
                                                const IndicatorFormat& format, float value) {
  activex::CLampctlCtrl* lamp = NewLamp(format, value);
  AddDisplay(label, name, lamp);
  return lamp;
}

void IndicatorGroup::AddDisplay(const QString& label, const QString& name, activex::LitDisplay* display) {
  auto* text = new QLabel(label);
  text->setWordWrap(true);
  text->setBuddy(display);
  display->SetClrText(kDigitColor);
  display->setFixedSize(kDisplaySize);
  const int row = rows_->count() / 2;
  rows_->addWidget(text, row, 0);
  rows_->addWidget(frame::Named(display, name), row, 1);
}

void IndicatorGroup::SetLabel(const QWidget* display, const QString& label) {
  for (QLabel* text : findChildren<QLabel*>()) {
    if (text->buddy() == display) text->setText(label);
  }
}

}  // namespace qelora::shaker
