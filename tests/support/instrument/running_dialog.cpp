#include "support/instrument/running_dialog.h"

#include <QAbstractItemView>
#include <QFileDialog>
#include <QPointer>
#include <QTest>

#include "support/first_number.h"
#include "support/typed_numbers.h"
#include "support/wait.h"

namespace qelora::test {
namespace {

testing::AssertionResult WaitUntilShown(const QWidget& control, const QString& expected,
                                        const std::function<bool()>& condition) {
  if (WaitFor(condition)) return testing::AssertionSuccess();
  return testing::AssertionFailure() << qPrintable(control.objectName()) << " shows \"" << qPrintable(TextOf(control))
                                     << "\", not " << qPrintable(expected);
}

}  // namespace

void Click(QWidget& control) {
  constexpr int kMarkX = 7;
  const bool has_mark = control.inherits("QCheckBox") || control.inherits("QRadioButton");
  QTest::mouseClick(&control, Qt::LeftButton, {}, {has_mark ? kMarkX : control.width() / 2, control.height() / 2});
}

void Type(QWidget& control, const QString& text) {
  control.setFocus();
  QWidget* const target = control.focusProxy() ? control.focusProxy() : &control;
  Retype(*target, text);
  QTest::keyClick(target, Qt::Key_Return);
}

void Choose(QComboBox& list, int index) {
  if (!list.isEnabled()) return;
  list.showPopup();
  list.view()->setCurrentIndex(list.model()->index(index, 0));
  QTest::keyClick(list.view(), Qt::Key_Return);
}

void Choose(QComboBox& list, const QString& entry) {
  if (!WaitFor([&] { return list.findText(entry) >= 0; })) throw std::runtime_error("no entry " + entry.toStdString());
  Choose(list, list.findText(entry));
}

QString TextOf(const QWidget& control) {
  for (const char* name : {"Text", "text", "currentText", "Value"}) {
    if (const QVariant text = control.property(name); text.isValid()) return text.toString();
  }
  return control.windowTitle();
}

std::optional<double> NumberIn(const QWidget& control) {
  return FirstNumberIn(TextOf(control));
}

testing::AssertionResult WaitForText(const QWidget& control, const QString& expected) {
  return WaitUntilShown(control, expected, [&] { return TextOf(control) == expected; });
}

testing::AssertionResult WaitForReading(const QWidget& control, double expected, double tolerance) {
  return WaitUntilShown(control, QString::number(expected), [&] {
    const std::optional<double> reading = NumberIn(control);
    return reading && std::abs(*reading - expected) <= tolerance;
  });
}

bool InModalDialog(const std::function<void()>& open, const std::function<void(QWidget&)>& act) {
  const QWidget* const outer = QApplication::activeModalWidget();
  bool appeared = false;
  QTimer look;
  QObject::connect(&look, &QTimer::timeout, [&] {
    const QPointer<QWidget> dialog = QApplication::activeModalWidget();
    if (!dialog || dialog == outer) return;
    look.stop();
    appeared = true;
    act(*dialog);
    if (dialog && dialog->isVisible()) dialog->close();
  });
  look.start(1);
  open();
  return WaitFor([&] { return appeared; });
}

QString ChooseFile(const std::function<void()>& open, const QString& path) {
  QString chosen;
  std::ignore = InModalDialog(open, [&](QWidget& window) {
    auto* dialog = qobject_cast<QFileDialog*>(&window);
    if (!dialog) return;
    if (!path.isEmpty()) {
      Control<QAbstractItemView>(*dialog, "listView").clearSelection();  // Typing would do that.
      Control<QLineEdit>(*dialog, "fileNameEdit").setText(path);
    }
    chosen = dialog->selectedFiles().value(0);
    static_cast<QDialog*>(dialog)->accept();
  });
  return chosen;
}

}  // namespace qelora::test
