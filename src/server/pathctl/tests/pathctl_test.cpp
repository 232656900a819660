#include "server/pathctl/pathctl.h"

#include <gmock/gmock.h>

#include <QDateTime>
#include <QDir>

#include "platform/folders.h"
#include "platform/machine.h"
#include "platform/registry.h"
#include "support/home.h"
#include "support/process.h"

namespace qelora::pathctl {
namespace {

using Paths = CPathctlCtrl;
using platform::Hive;
using platform::RegistryKey;

TEST(Pathctl, CreatesAndRemembersTheDefaultFolders) {
  const QString config = Paths::Pathctl("DIRCONFIG");
  EXPECT_EQ(config, platform::DocumentsFolder() + "Qelora/config/");
  EXPECT_TRUE(QDir(config).exists());
  EXPECT_EQ(RegistryKey(Hive::kCurrentUser).Read(kDirConfig), config);

  const QString result = Paths::Pathctl(kDirResult);
  const QString session = Paths::Pathctl(kDirSuffix);
  EXPECT_THAT(session.toStdString(), testing::MatchesRegex("s[0-9]{6}_[0-9]{6}"));
  EXPECT_EQ(result, platform::DocumentsFolder() + "Qelora/" + platform::UserName() + "/result/" + session + '/');
  EXPECT_TRUE(QDir(result).exists());
}

TEST(Pathctl, TakesInstallationFoldersFromTheMachineKey) {
  EXPECT_EQ(Paths::Pathctl(kDirCorrect), platform::InstallFolder() + "correct/");
  EXPECT_EQ(Paths::Pathctl(kDirHelp), platform::HelpFolder());
  EXPECT_EQ(Paths::Pathctl(kDirWatchDogTimer), "0");

  const RegistryKey machine(Hive::kLocalMachine);
  machine.Write(kInstallLocation, "/opt/suite/");
  machine.Write(kDirScada, "/opt/scada/");
  machine.Write("Colour", "green");
  EXPECT_EQ(Paths::Pathctl(kDirHelp), "/opt/suite/hlp/");
  EXPECT_EQ(Paths::Pathctl(kDirScadaHelp), "/opt/scada/HELP/");
  EXPECT_EQ(Paths::Pathctl("Colour"), "") << "the machine's key is not tried before the user has one";
  EXPECT_EQ(Paths::QelSetPath("Colour", "red"), 1);
  Paths::Pathctl(kDirConfig);
  EXPECT_EQ(Paths::Pathctl("Colour"), "green");
  EXPECT_EQ(Paths::QelSetPath("Colour", "red"), 0);
  EXPECT_EQ(Paths::Pathctl("colour"), "red");
}

TEST(Pathctl, KeepsTheOldFolderWhenItRefusesANewOne) {
  const QString base = test::ScratchPath("результаты");
  ASSERT_EQ(Paths::QelLetPathW(kDirResult, base), 0);
  EXPECT_EQ(Paths::QelLetPath(kDirResult, base + QString(200 - base.size(), 'x')), -1);
  const QString result = Paths::Pathctl(kDirResult);
  EXPECT_EQ(result, base + '/' + Paths::Pathctl(kDirSuffix) + '/');

  for (const char* name : {"DirHelp", "dircorrect2", "InstallLocation"}) EXPECT_EQ(Paths::QelLetPath(name, base), -1);
  EXPECT_EQ(Paths::QelSetPath("dirhelp", base), 1);
}

TEST(Pathctl, NewSessionRemovesTheOldOneOnlyWhenNothingWasRecorded) {
  const QString empty_signals = Paths::Pathctl(kDirSignal);
  const QString empty_results = Paths::Pathctl(kDirResult);
  const QString used = Paths::GetNextSignalsByDate(QDateTime(QDate(2013, 3, 4), QTime(9, 5, 7)).toSecsSinceEpoch());
  EXPECT_TRUE(used.endsWith("/signals/s130304_090507/")) << used.toStdString();
  EXPECT_FALSE(QDir(empty_signals).exists());
  EXPECT_FALSE(QDir(empty_results).exists());
  EXPECT_EQ(Paths::Pathctl(kDirSignal), used);

  const QString used_results = Paths::Pathctl(kDirResult);
  test::WriteFile(used + "sig0001.ana", "data");
  EXPECT_NE(Paths::GetNextSignals(), used);
  EXPECT_TRUE(QDir(used_results).exists());
  EXPECT_TRUE(Paths::GetNextSignalsByDate(-5).endsWith("/s-2001-1-1_-1-1-1/"));
}

TEST(Pathctl, ASecondThatTheClockShowsAgainGetsFoldersOfItsOwn) {
  const qint64 second = QDateTime(QDate(2013, 10, 27), QTime(2, 59, 58)).toSecsSinceEpoch();
  for (const char* used : {kDirSignal, kDirResult}) {
    Paths::GetNextSignalsByDate(second);
    test::WriteFile(Paths::Pathctl(used) + "file", "data");
  }
  const QString next = Paths::GetNextSignalsByDate(second);
  EXPECT_TRUE(next.endsWith("/s131027_030000/")) << next.toStdString();
}

TEST(Pathctl, TwoProcessesShareOneSignalFolder) {
  test::Process first("client_peer");
  test::Process second("client_peer");
  first.WriteLine("path DirSignal");
  second.WriteLine("path DirSignal");
  const QString folder = first.ReadLine();
  EXPECT_EQ(second.ReadLine(), folder);
  EXPECT_EQ(Paths::Pathctl(kDirSignal), folder);
}

TEST(Pathctl, NextFileFollowsTheHighestNumber) {
  const QString folder = Paths::Pathctl(kDirSignal);
  EXPECT_EQ(Paths::GetNextFileInDir(folder, "sig", ".ana"), "sig1.ana");
  for (const char* name : {"sig2.ana", "SIG10.ANA", "sig50.anp", "other70.ana"}) test::WriteFile(folder + name, "");
  QDir(folder).mkdir("sig90.ana");
  EXPECT_EQ(Paths::GetNextFileInDir(folder, "sig", ".ana"), "sig11.ana");
}

}  // namespace
}  // namespace qelora::pathctl
