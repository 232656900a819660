#include "platform/folders.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <QDir>
#include <QFile>
#include <QFileInfo>

#include "support/home.h"

namespace qelora::platform {
namespace {

TEST(Folders, RuntimeFolderIsClosedToOthersAndNeverALinkOrAPublicFolder) {
  const QString folder = test::ScratchPath("runtime");
  qputenv("QELORA_RUNTIME", folder.toUtf8());
  ASSERT_EQ(RuntimeFolder(), folder + '/');
  EXPECT_FALSE(QFileInfo(folder).permissions() & (QFile::ReadGroup | QFile::ExeGroup | QFile::ReadOther));

  const QString link = test::ScratchPath("link");
  ASSERT_TRUE(QFile::link(folder, link));
  qputenv("QELORA_RUNTIME", link.toUtf8());
  EXPECT_EQ(RuntimePath("name"), "");

  ASSERT_EQ(::chmod(folder.toUtf8(), 01777), 0);
  qputenv("QELORA_RUNTIME", folder.toUtf8());
  EXPECT_EQ(RuntimeFolder(), "");
  EXPECT_TRUE(QFileInfo(folder).permissions() & QFile::WriteOther);
}

TEST(Folders, ARuntimeFolderThatSomebodyElseMadeFirstIsPassedOverForGood) {
  qunsetenv("QELORA_RUNTIME");
  QStringList taken;
  for (int round = 0; round < 2; ++round) {
    taken << RuntimeFolder();
    // Only the administrator can give a folder away; a sticky one is nobody's own either.
    const QByteArray path = QFile::encodeName(taken.back());
    EXPECT_EQ(::geteuid() == 0 ? ::chown(path, 4242, 4242) : ::chmod(path, 01777), 0);
  }
  const QString own = RuntimeFolder();
  EXPECT_FALSE(own.isEmpty() || taken.contains(own));
  for (const QString& folder : taken) QDir().rmdir(folder);
  EXPECT_EQ(RuntimeFolder(), own) << "running programs are there";
  QDir().rmdir(own);
}

}  // namespace
}  // namespace qelora::platform
