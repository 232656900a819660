#include "formats/folder_list.h"

#include <gtest/gtest.h>

#include <QFile>
#include <thread>

#include "support/home.h"

namespace qelora::formats {
namespace {

TEST(FolderList, KeepsItsBytesAndTakesOnlyAbsolutePaths) {
  const QString path = test::ScratchPath(kFolderListName);
  EXPECT_EQ(ReadFolderList(path), FolderList());
  ASSERT_TRUE(AppendToFolderList(path, "/data/опыт"));
  EXPECT_FALSE(AppendToFolderList(path, "/data/x\n/etc/"));
  EXPECT_EQ(test::ReadFile(path), "\xEF\xBB\xBF[n]/data/опыт/\r\n");

  test::WriteFile(path, "/a/\nrelative/\n\n[n]/b");
  ASSERT_TRUE(AppendToFolderList(path, "/c/"));
  EXPECT_EQ(ReadFolderList(path), (FolderList{{"/a/", false}, {"/b/", true}, {"/c/", true}}));

  ASSERT_TRUE(ClearFolderList(path));
  EXPECT_EQ(test::ReadFile(path), "\xEF\xBB\xBF");
  EXPECT_TRUE(RemoveFolderList(path));
  EXPECT_FALSE(RemoveFolderList(path));
}

TEST(FolderList, AFolderAppendedDuringARewriteIsKept) {
  const QString path = test::WriteFile(test::ScratchPath(kFolderListName), "[n]/old/\r\n");
  std::jthread recorder;
  ASSERT_TRUE(UpdateFolderList(path, [&](FolderList& folders) {
    recorder = std::jthread([&] {
      while (!AppendToFolderList(path, "/new/")) continue;
    });
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    folders.front().is_new = false;
  }));
  recorder.join();
  EXPECT_EQ(ReadFolderList(path), (FolderList{{"/old/", false}, {"/new/", true}}));
}

TEST(FolderList, AListThatCannotBeReadIsNotRewritten) {
  constexpr qint64 kTooLong = qint64{1} << 30;
  QFile file(test::WriteFile(test::ScratchPath(kFolderListName), "/kept/\r\n"));
  ASSERT_TRUE(file.resize(kTooLong));
  EXPECT_FALSE(UpdateFolderList(file.fileName(), [](FolderList&) {}));
  EXPECT_EQ(QFile(file.fileName()).size(), kTooLong);
}

TEST(FolderList, AFolderIsListedByWhereItReallyLies) {
  const QString real = test::ScratchPath("real/");
  ASSERT_TRUE(QFile::link(real, test::ScratchPath("link")));
  ASSERT_TRUE(AppendToFolderList(test::ScratchPath("list"), test::ScratchPath("link")));
  EXPECT_EQ(ReadFolderList(test::ScratchPath("list")), (FolderList{{real, true}}));
}

}  // namespace
}  // namespace qelora::formats
