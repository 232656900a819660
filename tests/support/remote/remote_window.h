#pragma once

#include <QLocalSocket>
#include <QPoint>
#include <QString>
#include <QStringList>
#include <memory>
#include <optional>

#include "support/process.h"

namespace qelora::test {

/// Works the windows of another process, on any display, as far as its user could: a control that is hidden, disabled
/// or behind a modal box is out of reach. The program knows nothing of it. Each action waits until its control is
/// within reach, and throws when it never is. The test's target says `LINK remote_window`.
///
///   test::RemoteWindow program("sweepshake");
///   program.Press("Старт");
///   EXPECT_TRUE(program.WaitForText("journal", "Виброиспытания начаты"));
class RemoteWindow {
 public:
  /// Programs that are started while it lives can be worked, for instance one that a unit host starts.
  struct Reach {
    Reach();
    ~Reach();
  };

  /// Starts the program.
  explicit RemoteWindow(const QString& program, const QStringList& arguments = {});
  /// For a process that such a program has started.
  explicit RemoteWindow(qint64 process) : id_(process) {}

  /// Of a program that this object started.
  Process& process() { return *process_; }

  /// A button, check box, group with a check box, menu entry or tab, by its `objectName` or its text; any other control
  /// gets a click in its middle. It does not wait for what follows.
  void Press(const QString& name) { Insist({"press", name}); }
  /// Only if it is within reach now. Returns whether it was.
  bool TryPress(const QString& name) { return Ask({"press", name}).has_value(); }
  /// Replaces the text of an edit box.
  void Type(const QString& name, const QString& text) { Insist({"type", name, text}); }
  /// Gives a digital field a number through its entry box.
  void Enter(const QString& name, const QString& text) { Insist({"enter", name, text}); }
  /// The window that holds this control.
  void CloseWindowOf(const QString& name) { Insist({"close", name}); }
  /// Of the row of a list or tree in which a cell has this text. `Press` then chooses from it.
  void OpenContextMenu(const QString& row) { Insist({"context", row}); }
  /// Picks the entry of a drop-down list.
  void Choose(const QString& name, const QString& entry) { Insist({"choose", name, entry}); }
  /// Turns the wheel a notch over each box of the open dialog's page, as when that scrolls under the pointer: without
  /// the keyboard's focus in the box, and with it.
  void ScrollOverBoxes() { Insist({"scroll"}); }
  /// Confirms the open file dialog with this path.
  void ChooseFile(const QString& path) { Insist({"file", path}); }

  /// The desktop's theme turns dark meanwhile. Returns the colour that the windows have then, as "#rrggbb".
  QString TurnDesktopDark() { return Insist({"dark"}); }
  /// Its windows' thread does nothing for so long.
  void Hang(std::chrono::milliseconds duration) { Insist({"hang", QString::number(duration.count())}); }
  /// Its windows' thread runs a command once, between the next click on this button and what that sets off.
  void RunAtClick(const QString& button, const QString& command) { Insist({"at click", button, command}); }
  /// The middle of a control on the screen, for `Desktop::Click`.
  QPoint PlaceOf(const QString& name);
  /// Whether the button looks pressed.
  bool IsDown(const QString& button) { return !Insist({"down", button}).isEmpty(); }

  /// All cells of a table that the program paints itself, as its menu copies them: with tabs between them and a line
  /// for each row.
  QString CopyTable(const QString& name) { return Insist({"copy", name}); }
  /// What the visible widget with this `objectName` shows: its value, text or title; of a table or list all cells, with
  /// tabs between them and a line for each row. Without a name it is the title of the main window. Empty when there is
  /// none.
  std::optional<QString> Text(const QString& name) { return Ask({"text", name}); }
  /// Until that holds `part`, at least so many times.
  [[nodiscard]] bool WaitForText(const QString& name, const QString& part, int times = 1,
                                 std::chrono::milliseconds timeout = kPatience);

 private:
  std::optional<QString> Ask(const QStringList& request);
  /// Asks until it is answered.
  QString Insist(const QStringList& request);

  std::unique_ptr<Process> process_;
  qint64 id_;
  QLocalSocket socket_;
};

}  // namespace qelora::test
