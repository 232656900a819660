#include "platform/folders.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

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

}  // namespace
}  // namespace qelora::platform
