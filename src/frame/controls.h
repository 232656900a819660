#pragma once

#include <QString>
#include <optional>

class QLineEdit;
class QObject;

/// Small services for the controls of an instrument's windows.
namespace qelora::frame {

/// `name` is the control's `objectName`.
template <typename Control>
Control* Named(Control* control, const QString& name, const QString& tool_tip = {}) {
  control->setObjectName(name);
  control->setToolTip(tool_tip);
  return control;
}

/// The number that the box's whole text is. Empty for any other text, which then must change nothing.
std::optional<double> TypedNumber(const QLineEdit& edit);

/// Copies a read-out without its leading blanks, if asked with the user's decimal separator in place of ".".
void CopyTextToClipboard(QString text, bool use_locale_separator);

/// Gives a `glchart`, `grid`, `heatplot` or `colorbar` the instruments' colours. Any other control is left alone.
void ApplyGraphColors(QObject* control);

}  // namespace qelora::frame
