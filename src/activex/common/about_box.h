#pragma once

#include <QWidget>

namespace qelora::activex {

/// The modal box that names a control and its version.
void ShowAboutBox(QWidget& control, const QString& name);

}  // namespace qelora::activex
