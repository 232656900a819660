#include "measurements/common/device_controls.h"
#include "frame/controls.h"

namespace qelora::measurements {
namespace {

constexpr int kIndicatorHeight = 52;

}  // namespace

QPushButton* NewExitButton(frame::CDialog_QEL* dialog) {
  QPushButton* button = frame::Named(new QPushButton("Выход"), "exit", "Выход из программы");
  QObject::connect(button, &QPushButton::clicked, dialog, &frame::CDialog_QEL::CloseForUser);
  return button;
}

activex::CLampctlCtrl* NewIndicator(const QString& name, int digits, int decimals, float min, float max) {
  auto* indicator = new activex::CLampctlCtrl;
  indicator->setObjectName(name);
  indicator->SetFormat(digits, decimals);
  indicator->SetLimits(min, max);
  indicator->SetValue(0);
  indicator->SetClrText(activex::ToOleColor(activex::kSafe));
  indicator->setMinimumHeight(kIndicatorHeight);
  indicator->setEnabled(false);
  return indicator;
}

}  // namespace qelora::measurements
