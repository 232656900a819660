#include "frame/controls.h"

#include <QClipboard>
#include <QGuiApplication>
#include <QKeyEvent>
#include <QLineEdit>
#include <algorithm>

#include "platform/numbers.h"

namespace qelora::frame {
namespace {

class NumberKeyFilter : public QObject {
 public:
  using QObject::QObject;

  bool eventFilter(QObject*, QEvent* event) override {
    if (event->type() != QEvent::KeyPress) return false;
    const auto* key = static_cast<QKeyEvent*>(event);
    if (key->modifiers() & Qt::ControlModifier) return false;
    return std::ranges::any_of(key->text(),
                               [](QChar c) { return c.isPrint() && !QStringView(u"0123456789.,-e").contains(c); });
  }
};

}  // namespace

std::optional<double> TypedNumber(const QLineEdit& edit) {
  return platform::LeadingNumber(edit.text().replace(',', '.'));
}

void RestrictToNumber(QLineEdit* edit) {
  edit->installEventFilter(new NumberKeyFilter(edit));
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
