#pragma once

#include <gtest/gtest.h>

#include <QComboBox>
#include <QWidget>
#include <functional>
#include <optional>
#include <stdexcept>

/// Drives a program's real dialogs, inside the test's process, as a user would. Controls are found by `objectName`.
namespace qelora::test {

/// An instrument's main dialog, started as its `main` would start it, and shut down at the end.
template <typename Dialog>
class RunningDialog : public Dialog {
 public:
  template <typename... Arguments>
  explicit RunningDialog(Arguments&&... arguments) : Dialog(std::forward<Arguments>(arguments)...) {
    this->FinishInit();
    this->show();
  }
  ~RunningDialog() override { this->Shutdown(); }
};

/// Throws when the window has no such control.
template <typename Widget = QWidget>
Widget& Control(const QWidget& window, const QString& name) {
  auto* control = window.findChild<Widget*>(name);
  if (!control) throw std::runtime_error("no control " + name.toStdString());
  return *control;
}

/// Clicks the middle of a control; on a check box or radio button, its mark.
void Click(QWidget& control);
/// Replaces the text of an edit box by typing, and presses Enter.
void Type(QWidget& control, const QString& text);
/// Opens a drop-down list and picks an entry.
void Choose(QComboBox& list, int index);
/// The same for an entry that may still have to come.
void Choose(QComboBox& list, const QString& entry);

/// What a read-out, label, edit box, button or drop-down list shows.
QString TextOf(const QWidget& control);
/// The first number in that text.
std::optional<double> NumberIn(const QWidget& control);

testing::AssertionResult WaitForText(const QWidget& control, const QString& expected);
testing::AssertionResult WaitForReading(const QWidget& control, double expected, double tolerance);

/// Calls `open`, which runs a modal dialog, and `act` on that dialog; then rejects it if it is still open.
/// False when none appeared.
[[nodiscard]] bool InModalDialog(const std::function<void()>& open, const std::function<void(QWidget&)>& act);

/// Calls `open`, which runs a file dialog, and confirms it, with `path` or else with the name that it proposes.
/// Returns the chosen path; empty when no file dialog appeared.
QString ChooseFile(const std::function<void()>& open, const QString& path = {});

}  // namespace qelora::test
