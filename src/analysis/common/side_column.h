#pragma once

#include <QLineEdit>
#include <QPushButton>
#include <functional>
#include <initializer_list>

#include "frame/controls.h"

/// The main window of an analyser: a chart, and beside it a column of buttons and read-outs.
namespace qelora::analysis {

using frame::Named;

/// `name` is the button's `objectName`.
QPushButton* NewButton(const QString& name, const QString& text, std::function<void()> action,
                       const QString& tool_tip = {});

QLineEdit* NewReadout();
/// A text that is too long for the read-out loses its end, and not its first digits.
void ShowFromItsStart(QLineEdit& readout, const QString& text);

/// Stands above the read-outs of the highest line or band.
QWidget* NewPeakCaption();
/// Puts the controls into `column`, one below another. A window that is too low cuts it off, and does not squeeze it.
void LayOutSideColumn(QWidget& column, std::initializer_list<QWidget*> controls);
/// Adds to such a column a control that takes the height which is left.
void FillSideColumn(QWidget& column, QWidget* control);

/// Fills and sizes the window. The chart, which is named "chart", takes all the room that the side leaves.
void LayOutAnalyser(QWidget& window, QWidget* chart, QWidget* side);

}  // namespace qelora::analysis
