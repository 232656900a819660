#include <gtest/gtest.h>

#include <QDir>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QScrollBar>
#include <QTest>

#include "devices/ethsetup/main_dialog.h"
#include "platform/mutex_probe.h"
#include "server/pathctl/suite_files.h"
#include "support/fake_clock.h"
#include "support/home.h"
#include "support/journal.h"
#include "support/process.h"
#include "support/wait.h"

namespace qelora::ethsetup {
namespace {

using namespace std::chrono_literals;
using devices::Lamp;

TEST(Monitor, ARowFollowsItsLink) {
  const struct {
    int state;
    std::chrono::seconds time;
    Lamp lamp;
    const char* text;
  } steps[] = {{2, 10s, Lamp::kIdle, "Подключаемся. Ждите 70 с..."},
               {2, 15s, Lamp::kIdle, "Подключаемся. Ждите 65 с..."},
               {20, 16s, Lamp::kIdle, "Тип устр-ва определен. Ждите..."},
               {1, 17s, Lamp::kIdle, "Тип устр-ва определен. Ждите..."},
               {3, 20s, Lamp::kFound, "Инициализация. Ждите 70 с..."},
               {3, 99s, Lamp::kFound, "Инициализация. Ждите 0 с..."},
               {4, 99s, Lamp::kIdle, "Связь потеряна. Подключаемся..."},
               {6, 99s, Lamp::kFound, "Устройство найдено. Ждите..."},
               {256, 99s, Lamp::kFound, "Устройство найдено. Ждите..."},
               {1, 99s, Lamp::kIdle, "Подключения нет"}};
  RowState row;
  devices::NetDeviceEntry entry;
  for (const auto& [state, time, lamp, text] : steps) {
    EXPECT_FALSE(FollowLink(row, entry, state, Moment(time)));
    EXPECT_EQ(row.status.lamp, lamp) << text;
    EXPECT_EQ(row.status.text.toStdString(), text);
  }
  EXPECT_EQ(entry.type, 20);
  EXPECT_TRUE(FollowLink(row, entry, 0, Moment(99s)));
  EXPECT_FALSE(FollowLink(row, entry, 0, Moment(99s))) << "the name is asked for once";

  EXPECT_EQ(ConnectedText({{"Mossa", 31'999}}), "Подключен Mossa №31999");
  EXPECT_EQ(ConnectedText({{"Mossa", 32'000}}), "Подключен Mossa");
  EXPECT_EQ(ConnectedText({{"M", 5}}), "Устройство подключено");
}

TEST(Monitor, ACheckEndsAfter15SecondsAndItsResultStaysForFour) {
  test::FakeClock clock;
  DeviceTable table({.count = 1}, clock);
  table.CheckRow(0);
  EXPECT_FALSE(table.RowBeingChecked()) << "the entry is empty";
  table.SetAddress(0, "127.0.0.9");
  table.CheckRow(0);
  EXPECT_EQ(table.Status(0).text, "Тест IP. Ждите...");
  const std::pair<std::chrono::seconds, const char*> steps[] = {
      {16s, "Не отвечает!"}, {3s, "Не отвечает!"}, {1s, "Подключения нет"}};
  for (const auto& [time, text] : steps) {
    clock.Advance(time);
    table.Monitor();
    EXPECT_EQ(table.Status(0).text.toStdString(), text);
  }
  EXPECT_FALSE(table.MayActivate());
  EXPECT_TRUE(table.BrokerList().empty());
}

void TypeInto(QWidget& dialog, const QString& name, const QString& text) {
  auto* edit = dialog.findChild<QLineEdit*>(name);
  edit->selectAll();
  QTest::keyClicks(edit, text);
  QTest::keyClick(edit, Qt::Key_Return);
}

TEST(Wizard, TenRowsScrollOverTheTableWhichIsSavedAtTheEnd) {
  CEthsetupDlg dialog{QStringList()};
  TypeInto(dialog, "count", "abc");
  EXPECT_EQ(dialog.findChild<QLineEdit*>("count")->text(), "0");
  EXPECT_FALSE(dialog.findChild<QLineEdit*>("address0")->isEnabled());

  TypeInto(dialog, "count", "12");
  TypeInto(dialog, "address2", "10.0.0.3");
  auto* scroll_bar = dialog.findChild<QScrollBar*>();
  QTest::keyClick(scroll_bar, Qt::Key_End);
  EXPECT_EQ(dialog.findChild<QLabel*>("number9")->text(), "12");
  EXPECT_EQ(dialog.findChild<QLineEdit*>("address0")->text(), "10.0.0.3");
  TypeInto(dialog, "address9", "10.0.0.012");
  EXPECT_FALSE(dialog.findChild<QPushButton*>("activate")->isEnabled()) << "nothing has been checked";
  dialog.findChild<QAbstractButton*>("only_checked")->click();
  EXPECT_TRUE(dialog.findChild<QPushButton*>("activate")->isEnabled());

  EXPECT_EQ(dialog.Shutdown(), "");
  const QByteArray list = test::ReadFile(pathctl::ConfigPath(devices::kBrokerListName));
  EXPECT_EQ(list.count("\r\n"), 12);
  EXPECT_TRUE(list.endsWith("14 68 60000 10000 10.0.0.12 1808\r\n"));
  EXPECT_EQ(CEthsetupDlg(QStringList()).findChild<QLineEdit*>("address2")->text(), "10.0.0.3");

  CEthsetupDlg short_form({"-s"});
  EXPECT_EQ(short_form.findChild<QLineEdit*>("count")->text(), "0");
  EXPECT_EQ(short_form.Shutdown(), "");
  EXPECT_EQ(test::ReadFile(pathctl::ConfigPath(devices::kBrokerListName)), list);
}

TEST(Wizard, AFailedSaveIsToldAndHoldsNoLogoutUp) {
  ASSERT_TRUE(QDir().mkpath(pathctl::ConfigPath(devices::kWizardSettingsName)));
  EXPECT_TRUE(CEthsetupDlg(QStringList()).Shutdown().contains(devices::kWizardSettingsName));

  test::Process program("ethsetup");
  ASSERT_TRUE(test::WaitFor([] { return platform::IsMutexHeld(devices::kEthsetupEvent); }));
  program.Signal(SIGTERM);
  EXPECT_EQ(program.WaitForExit(), 0);
  EXPECT_EQ(test::CountInJournal(devices::kWizardSettingsName), 2);
}

}  // namespace
}  // namespace qelora::ethsetup
