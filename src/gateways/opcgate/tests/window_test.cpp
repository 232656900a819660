#include <QMenu>
#include <QSpinBox>
#include <csignal>
#include <cstring>

#include "gate.h"
#include "gateways/opcgate/main_dialog.h"
#include "support/home.h"
#include "support/instrument/running_dialog.h"
#include "support/serial/serial_peer.h"

namespace qelora::opcgate {
namespace {

using test::Control;

class Window : public testing::Test {
 protected:
  Window() {
    registry_.Write("opcPort", "0");
    Start();
  }

  void Start() {
    window_.emplace();
    window_->show();
  }

  QTreeWidget& Tree() { return Control<QTreeWidget>(*window_, "tree"); }
  QAction& Command(const QString& name) { return Control<QAction>(*window_, name); }
  QTreeWidgetItem* Row(const QString& name) { return Tree().findItems(name, Qt::MatchRecursive).at(0); }

  /// Of a row's context menu.
  void Choose(const QString& row, const QString& entry) {
    emit Tree().customContextMenuRequested(Tree().visualItemRect(Row(row)).center());
    auto* menu = qobject_cast<QMenu*>(QApplication::activePopupWidget());
    for (QAction* action : menu->actions()) {
      if (action->text() != entry) continue;
      menu->setActiveAction(action);
      QTest::keyClick(menu, Qt::Key_Return);
      return;
    }
  }

  void Add(const QString& row, const QString& entry, const QString& name, const std::function<void(QWidget&)>& fill) {
    ASSERT_TRUE(test::InModalDialog([&] { Choose(row, entry); },
                                    [&](QWidget& dialog) {
                                      Control<QLineEdit>(dialog, "name").setText(name);
                                      fill(dialog);
                                      test::Click(Control(dialog, "ok"));
                                    }));
  }

  void AddThreeRegisters() {
    Add(kServerName, "Add node", "N", [](QWidget&) {});
    Add("N", "Add tag(s)", "T", [](QWidget& dialog) {
      test::Click(Control(dialog, "multiple"));
      test::Choose(Control<QComboBox>(dialog, "type"), 1);
      test::Choose(Control<QComboBox>(dialog, "object_type"), 2);
      Control<QSpinBox>(dialog, "address").setValue(10);
      Control<QSpinBox>(dialog, "count").setValue(3);
    });
  }

  void Rename(const QString& row, const QString& name) {
    Tree().setCurrentItem(Row(row));
    QTest::keyClick(&Tree(), Qt::Key_F2);
    test::Type(*Tree().findChildren<QLineEdit*>().last(), name);
    QCoreApplication::processEvents();
  }

  testing::AssertionResult Monitors(const QString& row, const QString& expected) {
    Tree().setCurrentItem(Row(row));
    const QAbstractItemModel& list = *Control<QTableView>(*window_, "monitor").model();
    QStringList cells;
    const bool shown = test::WaitFor([&] {
      cells.clear();
      for (int i = 0; i < 4 * list.rowCount(); ++i) cells << list.index(i / 4, i % 4).data().toString();
      return cells.join(' ') == expected;
    });
    return testing::AssertionResult(shown) << qPrintable(cells.join(' '));
  }

  /// Gives Exit, answers its question, and does `then` in the dialog that follows. Whether the window is gone.
  bool Exits(const QString& answer, const std::function<void(QWidget&)>& then = {}) {
    const auto exit = [&] { Command("exit").trigger(); };
    QTimer follower;
    follower.callOnTimeout([&] {
      if (QWidget* dialog = QApplication::activeModalWidget()) then(*dialog);
    });
    EXPECT_TRUE(test::InModalDialog(exit, [&](QWidget& box) {
      test::Click(Control(box, answer));
      if (then) follower.start(1);
    }));
    return !window_->isVisible();
  }

  const platform::RegistryKey registry_{platform::Hive::kLocalMachine};
  std::optional<Slave> slave_{std::in_place};
  std::optional<COpcgateDlg> window_;
};

TEST_F(Window, TagsAddedByTheDialogsArePolledShownAndServed) {
  EXPECT_FALSE(Command("save").isEnabled());
  AddThreeRegisters();
  EXPECT_FALSE(Command("open").isEnabled());
  EXPECT_TRUE(Monitors("N", "T1 Modbus RTU Long 4660 T2 Modbus RTU Long 7 T3 Modbus RTU Long 65535"));
  EXPECT_THAT(slave_->Requests().first(2), testing::ElementsAre("01 03 00 0a 00 02 e4 09", "01 03 00 0c 00 01 44 09"));
  EXPECT_EQ(slave_->Baud(), 9600);
  EXPECT_TRUE(slave_->HasTwoStopBits());

  if (!test::UaClient::IsInstalled()) GTEST_SKIP() << test::kNoUaClient;
  test::UaClient client(window_->model().Port());
  EXPECT_EQ(client.Run(R"(
      let node = "RootFolder";
      for (const name of ["Objects", "N"]) node = (await children(node)).find((r) => r.browseName.name == name).nodeId;
      return (await session.read((await children(node)).map(({nodeId}) => ({nodeId})))).map(show);)"),
            "Int32 4660 Good, Int32 7 Good, Int32 65535 Good");
  slave_->is_silent = true;
  EXPECT_TRUE(Monitors("T2", "T2 Modbus RTU Long Bad"));
  EXPECT_TRUE(Monitors("T3", "T3 Modbus RTU Long Bad"));
  Choose("T3", "Delete item");
  EXPECT_EQ(Row("N")->childCount(), 2);
  EXPECT_EQ(client.Run("return read('N.T2', 'N.T3')"), "BadNoCommunication, BadNodeIdUnknown");
}

TEST_F(Window, ANodeThatCannotBeConnectedSaysWhy) {
  AddThreeRegisters();
  QStringList told;
  QTimer reader;
  reader.callOnTimeout([&] {
    if (auto* box = qobject_cast<QMessageBox*>(QApplication::activeModalWidget())) {
      told << test::TextOf(*box);
      box->close();
    }
  });
  reader.start(1);
  Add(kServerName, "Add node", "Second", [](QWidget&) {});
  Add(kServerName, "Add node", "Tcp", [](QWidget& dialog) { test::Choose(Control<QComboBox>(dialog, "protocol"), 1); });
  EXPECT_EQ(told, (QStringList{"An error has occurred. COM3 is missing or taken",
                               "An error has occurred. Modbus TCP is not supported"}));
}

TEST_F(Window, ARenamedTreeIsPolledSavedAndLoadedAtTheNextStart) {
  AddThreeRegisters();
  Rename("N", "Насос");
  Add("Насос", "Add tag(s)", "type1", [](QWidget& dialog) {
    test::Choose(Control<QComboBox>(dialog, "object_type"), 2);
    Control<QSpinBox>(dialog, "address").setValue(10);
  });
  Choose("T1", "Delete item");
  EXPECT_TRUE(test::InModalDialog(
      [&] { Rename("T2", "T3"); },
      [](QWidget& box) { EXPECT_EQ(test::TextOf(box), "An error has occurred. Node/Tag already exists."); }));
  slave_->SetRegister(11, 8);
  const QString values = "T2 Modbus RTU Long 8 T3 Modbus RTU Long 65535 type1 Modbus RTU Byte 52";
  EXPECT_TRUE(Monitors("Насос", values));

  Command("always").trigger();
  test::ChooseFile([&] { Command("save").trigger(); }, test::ScratchPath("стенд 2.5"));
  EXPECT_EQ(registry_.Read("opcLastCfg"), test::ScratchPath("стенд 2.5.qxoc"));
  Command("exit").trigger();
  EXPECT_FALSE(window_->isVisible());

  Start();
  ASSERT_TRUE(test::WaitFor([&] { return Tree().topLevelItem(0)->childCount() == 1; }));
  EXPECT_TRUE(Command("always").isChecked());
  EXPECT_TRUE(Monitors("Насос", values));

  slave_.reset();
  EXPECT_TRUE(test::WaitFor([&] { return Row("Насос")->toolTip(0) == "COM3 is missing or taken"; }));
  const test::SerialPeer other("COM9");  // It takes the device's old name.
  slave_.emplace().SetRegister(11, 8);
  EXPECT_TRUE(Monitors("Насос", values));
  EXPECT_TRUE(test::WaitFor([&] { return Row("Насос")->toolTip(0).isEmpty(); }));
}

TEST_F(Window, UnsavedChangesAreGivenUpOnlyOnRequest) {
  AddThreeRegisters();
  test::ChooseFile([&] { Command("save").trigger(); }, test::ScratchPath("first.qxoc"));
  Choose("T1", "Delete item");
  EXPECT_FALSE(Exits("Cancel"));
  EXPECT_FALSE(Exits("Yes", [](QWidget& file_dialog) { file_dialog.close(); }));

  QString complaint;
  EXPECT_FALSE(Exits("Yes", [&](QWidget& dialog) {
    if (qobject_cast<QMessageBox*>(&dialog)) {
      complaint = test::TextOf(dialog);
    } else {
      Control<QAbstractItemView>(dialog, "listView").clearSelection();
      Control<QLineEdit>(dialog, "fileNameEdit").setText("/dev/null/unwritable.qxoc");
    }
    static_cast<QDialog&>(dialog).accept();
  }));
  EXPECT_EQ(complaint, QString("Не удалось записать файл /dev/null/unwritable.qxoc: ") + std::strerror(ENOTDIR));
  EXPECT_TRUE(Exits("No"));
}

TEST(Program, ListensOnLoopbackAloneAndEndsOnASignal) {
  const platform::RegistryKey registry(platform::Hive::kLocalMachine);
  registry.Write("opcPort", "0");
  test::Process program("opcgate");
  QStringList listening;
  ASSERT_TRUE(test::WaitFor([&] {
    test::Process sockets("/usr/bin/ss", {"-Hltunp"});
    sockets.WaitForExit();
    listening = sockets.ReadAll().split('\n').filter(QString("pid=%1,").arg(program.Id()));
    return !listening.isEmpty();
  }));
  ASSERT_EQ(listening.size(), 1);
  EXPECT_THAT(listening[0].toStdString(), testing::HasSubstr(" 127.0.0.1:"));
  program.Signal(SIGTERM);
  EXPECT_EQ(program.WaitForExit(), 0);
}

}  // namespace
}  // namespace qelora::opcgate
