#pragma once

#include <gmock/gmock.h>

#include <QAction>
#include <QMessageBox>
#include <QTabWidget>
#include <QTreeWidgetItemIterator>

#include <QTest>

#include "devices/devhub/main_dialog.h"
#include "formats/devices_config.h"
#include "qxadc/qxadc.h"
#include "server/pathctl/suite_files.h"
#include "support/home.h"
#include "support/input.h"
#include "support/instrument/running_dialog.h"
#include "support/typed_numbers.h"
#include "support/wait.h"

namespace qelora::devhub {

using test::Click;
using test::Control;
using test::Retype;

inline constexpr char kModuleRow[] = "SIMULATED ADC № 4242";

inline QString DevicesPath() {
  return pathctl::ConfigPath(formats::kDevicesConfigName);
}

inline qxadc::DeviceInfoBlock BlockOf(int type) {
  qxadc::DeviceInfoBlock block{};
  EXPECT_EQ(qxadc::QxGetData(type, 0, &block), qxadc::kOk);
  return block;
}

inline void Pick(QWidget& window, const QString& name, const QString& entry) {
  auto& list = Control<QComboBox>(window, name);
  ASSERT_GE(list.findText(entry), 0) << qPrintable(entry);
  test::Choose(list, list.findText(entry));
}

inline QString Shown(const QWidget& window, const QString& name) {
  return test::TextOf(Control(window, name));
}

inline QStringList TabsOf(const QWidget& dialog) {
  const auto& tabs = Control<QTabWidget>(dialog, "pages");
  QStringList captions;
  for (int tab = 0; tab < tabs.count(); ++tab) captions << tabs.tabText(tab);
  return captions;
}

/// Waits for the page, and brings it forward.
inline QWidget& Page(QWidget& dialog, const QString& caption) {
  if (!test::WaitFor([&] { return TabsOf(dialog).contains(caption); })) throw std::runtime_error("no such page");
  auto& tabs = Control<QTabWidget>(dialog, "pages");
  tabs.setCurrentIndex(TabsOf(dialog).indexOf(caption));
  return *tabs.currentWidget();
}

/// Closes the message box over a window, and returns its text; empty when there is none.
inline QString TakeMessage(const QWidget& window) {
  for (QMessageBox* box : window.findChildren<QMessageBox*>()) {
    if (box->isVisible() && box->close()) return box->text();
  }
  return {};
}

/// The real main window, in the test's process.
class Hub : public CDevhubDlg {
 public:
  Hub() { show(); }

  QTreeWidget& View(const QString& name = "tree") const { return Control<QTreeWidget>(*this, name); }

  /// The first cells of all rows, a channel's with a blank before it, and a grey one's in brackets.
  QStringList Rows(const QString& view = "tree") const {
    QStringList rows;
    for (QTreeWidgetItemIterator row(&View(view)); *row; ++row) {
      const bool is_grey = (*row)->foreground(0).color() != palette().color(QPalette::Active, QPalette::Text);
      rows << ((*row)->parent() ? " " : "") + (is_grey ? '(' + (*row)->text(0) + ')' : (*row)->text(0));
    }
    return rows;
  }

  testing::AssertionResult WaitForRows(const QStringList& rows) const {
    if (test::WaitFor([&] { return Rows() == rows && Rows("list") == rows; })) return testing::AssertionSuccess();
    return testing::AssertionFailure() << qPrintable(Rows().join('|') + '\n' + Rows("list").join('|'));
  }

  /// Waits for the row, and until a save that is due has been made.
  QTreeWidgetItem& Row(const QString& text, const QString& view = "tree") const {
    const auto find = [&] { return View(view).findItems(text, Qt::MatchExactly | Qt::MatchRecursive).value(0); };
    if (!test::WaitFor([&] { return find() && !IsSaveDue(); }))
      throw std::runtime_error("no row " + text.toStdString());
    return *find();
  }

  /// The values in a channel's row of the detailed view.
  QString Details(const QString& text) const {
    const QTreeWidgetItem& row = Row(text, "list");
    QStringList cells;
    for (int column = 1; column < row.columnCount(); ++column) cells << row.text(column);
    return cells.join('|');
  }

  void Give(const QString& command) { findChild<QAction*>(command)->trigger(); }

  /// Opens a row's properties and gives them to `act`; then presses that button, or none.
  void Edit(const QString& row, const char* button, const std::function<void(QWidget&)>& act) {
    View().setCurrentItem(&Row(row));
    ASSERT_TRUE(test::InModalDialog([this] { Give("properties"); },
                                    [&](QWidget& dialog) {
                                      act(dialog);
                                      if (button) Click(Control(dialog, button));
                                    }));
  }

  /// The entries of a row's context menu, a grey one in brackets and a marked one after "*". It takes `choice`, if any.
  QStringList Menu(const QString& row, const QString& choice = {}) {
    emit View().customContextMenuRequested(View().visualItemRect(&Row(row)).center());
    const QList<QAction*> actions = test::OpenMenu()->actions();
    QStringList entries = test::MenuEntries();
    const qsizetype chosen = std::ranges::find(actions, choice, &QAction::text) - actions.begin();
    for (qsizetype index = 0; index < entries.size(); ++index) {
      if (!actions[index]->isEnabled()) entries[index] = '(' + entries[index] + ')';
    }
    EXPECT_TRUE(choice.isEmpty() ? test::OpenMenu()->close() : test::ChooseMenuEntry(chosen));
    return entries;
  }

  /// Answers the question that it asks while other programs are connected.
  void Identify(const QString& row, QMessageBox::StandardButton answer = QMessageBox::Ok) {
    EXPECT_TRUE(test::InModalDialog([&] { Menu(row, "Выделить"); },
                                    [&](QWidget& box) { Click(*static_cast<QMessageBox&>(box).button(answer)); }));
  }

  bool IsSaveDue() const { return findChild<QAction*>("busy")->isVisible(); }

  void WaitForAutosave() const {
    EXPECT_TRUE(IsSaveDue());
    ASSERT_TRUE(test::WaitFor([this] { return !IsSaveDue(); }));
  }
};

}  // namespace qelora::devhub
