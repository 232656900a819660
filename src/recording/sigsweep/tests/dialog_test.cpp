#include <gtest/gtest.h>

#include <QAbstractButton>
#include <QDir>
#include <QLineEdit>
#include <QListWidget>
#include <QMessageBox>
#include <QTableWidget>

#include "formats/folder_list.h"
#include "recording/sigsweep/main_dialog.h"
#include "server/pathctl/pathctl.h"
#include "server/pathctl/suite_files.h"
#include "support/home.h"
#include "support/instrument/running_dialog.h"
#include "support/wait.h"

namespace qelora::sigsweep {
namespace {

using pathctl::CPathctlCtrl;

template <typename Widget = QAbstractButton>
Widget& Control(QWidget& window, const char* name) {
  return test::Control<Widget>(window, name);
}

/// Clicks a button that opens a modal window, and lets `user` deal with that.
void ClickAnd(QAbstractButton& button, const std::function<void(QWidget&)>& user) {
  EXPECT_TRUE(test::InModalDialog([&] { button.click(); }, user));
}

auto Answer(QMessageBox::StandardButton button) {
  return [button](QWidget& box) { static_cast<QMessageBox&>(box).button(button)->click(); };
}

TEST(Window, ScansTheFoldersOfAllSessionsAndClearsTheList) {
  const QString folder = CPathctlCtrl::Pathctl(pathctl::kDirSignal);
  for (const char* name : {"1.ana", "1.anp", "2.ana", "2.anp"}) test::WriteFile(folder + name, {});
  ASSERT_NE(CPathctlCtrl::GetNextSignals(), folder);
  const QString list = pathctl::ConfigPath(formats::kFolderListName);
  test::WriteFile(list, "/away/disk/\n");
  CSigsweepDlg dialog;
  const auto& rows = Control<QTableWidget>(dialog, "folders");

  dialog.show();
  Control(dialog, "scan").click();
  EXPECT_FALSE(Control(dialog, "clear").isEnabled());
  QTest::keyClick(&dialog, Qt::Key_Escape);
  EXPECT_TRUE(dialog.isVisible());
  ASSERT_TRUE(test::WaitFor([&] { return Control(dialog, "clear").isEnabled(); }));
  EXPECT_EQ(dialog.windowTitle(), "Сканер сигналов - Найдено 2 файлов в 2 директориях");
  EXPECT_TRUE(Control<QListWidget>(dialog, "log").item(1)->text().endsWith(" - Сканирование завершено"));

  ClickAnd(Control(dialog, "clear"), Answer(QMessageBox::No));
  ASSERT_EQ(rows.rowCount(), 1);
  EXPECT_EQ(rows.item(0, 0)->text(), folder);
  EXPECT_EQ(test::ReadFile(list), "\xEF\xBB\xBF[n]" + folder.toUtf8() + "\r\n/away/disk/\r\n");
  ClickAnd(Control(dialog, "clear"), Answer(QMessageBox::Yes));
  EXPECT_EQ(rows.rowCount(), 0);
  EXPECT_EQ(test::ReadFile(list), "\xEF\xBB\xBF");
}

TEST(Window, ChecksAndKeepsTheOptions) {
  CSigsweepDlg dialog;
  ClickAnd(Control(dialog, "options"), [](QWidget& options) {
    auto& folder = Control<QLineEdit>(options, "folder");
    EXPECT_EQ(folder.text() + CPathctlCtrl::Pathctl(pathctl::kDirSuffix) + '/',
              CPathctlCtrl::Pathctl(pathctl::kDirSignal));
    EXPECT_FALSE(Control(options, "system").isEnabled());
    folder.setText("/data");
    for (const char* name : {"scan_all", "system", "filter_duration"}) Control(options, name).click();
    EXPECT_FALSE(folder.isEnabled());
    Control<QLineEdit>(options, "max_duration").setText("90000");
    ClickAnd(Control(options, "apply"), Answer(QMessageBox::Ok));
    EXPECT_TRUE(options.isVisible());
    Control<QLineEdit>(options, "max_duration").setText("600");
    Control(options, "apply").click();
  });
  ClickAnd(Control(dialog, "options"), [](QWidget& options) {
    Control(options, "temporary").click();
    Control(options, "cancel").click();
  });
  dialog.reject();

  const QString path = pathctl::ConfigPath(kSettingsName);
  const QByteArray bytes = test::ReadFile(path);
  EXPECT_EQ(bytes.mid(400, 16), QByteArray("\1\0/\0d\0a\0t\0a\0/\0\0\0", 16));
  EXPECT_EQ(bytes.mid(802).toHex(), "000101000000000058020000");
  EXPECT_EQ(int{LoadScanSettings(path).max_duration_s}, 600);
  test::WriteFile(path, bytes.chopped(1));
  EXPECT_EQ(int{LoadScanSettings(path).max_duration_s}, 86400);
}

TEST(Window, AFailedSaveIsShownToTheUserButHoldsUpNoCloseFromOutside) {
  QDir().mkpath(pathctl::ConfigPath(kSettingsName));
  CSigsweepDlg by_user, from_outside;
  by_user.show();
  EXPECT_TRUE(test::InModalDialog([&] { by_user.reject(); }, Answer(QMessageBox::Ok)));
  from_outside.show();
  QTimer::singleShot(0, &from_outside, [] {
    ADD_FAILURE() << "the close waits in an event loop";
    QCoreApplication::exit();
  });
  EXPECT_TRUE(from_outside.close());
}

}  // namespace
}  // namespace qelora::sigsweep
