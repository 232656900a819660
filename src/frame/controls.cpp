#include "frame/controls.h"

#include <QClipboard>
#include <QGuiApplication>
#include <QLineEdit>

#include "platform/numbers.h"

namespace qelora::frame {

std::optional<double> TypedNumber(const QLineEdit& edit) {
  return platform::ParseNumber(edit.text());
}

void CopyTextToClipboard(QString text, bool use_locale_separator) {
  while (!text.isEmpty() && text.front().isSpace()) text.remove(0, 1);
  if (use_locale_separator) text.replace('.', platform::UserDecimalSeparator());
  QGuiApplication::clipboard()->setText(text);
}

void ApplyGraphColors(QObject* control) {
  constexpr uint kDigits = 0x004040, kBackground = 0xF0F0F0, kGrid = 0x00C0C0, kLegend = 0x000080;
  // By name, so that a program links only the controls that it has.
  const QString kind = QString(control->metaObject()->className()).section("::", -1);
  const auto set = [control](std::initializer_list<std::pair<const char*, uint>> colors) {
    for (const auto& [property, color] : colors) control->setProperty(property, color);
  };
  const bool is_chart = control->inherits("qelora::glchart::CGlchartCtrl") || kind == "CGridCtrl";
  if (is_chart) set({{"ClrCrs", 0xC02020}, {"ClrLeg", kLegend}, {"ClrGrf", 0x2716AC}});
  if (is_chart || kind == "CColorbarCtrl") set({{"ClrDig", kDigits}, {"ClrFon", kBackground}, {"ClrGrd", kGrid}});
  if (kind == "CHeatplotCtrl") {
    set({{"DigitColor", kDigits}, {"BackColor", kBackground}, {"LegendColor", kLegend}, {"GridColor", kGrid}});
  }
}

}  // namespace qelora::frame
