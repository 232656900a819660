#pragma once

#include <QPushButton>

#include "activex/lampctl/lampctl_ctrl.h"
#include "frame/dialog_qel.h"

/// What the windows of outside instruments are made of. A `name` is the control's object name.
namespace qelora::measurements {

/// Ends the program. Its name is "exit".
QPushButton* NewExitButton(frame::CDialog_QEL* dialog);

/// Luminous digits that take no input until they are enabled.
activex::CLampctlCtrl* NewIndicator(const QString& name, int digits, int decimals, float min, float max);

}  // namespace qelora::measurements
