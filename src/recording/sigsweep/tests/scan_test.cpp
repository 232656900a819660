#include "recording/sigsweep/scan.h"

#include <gtest/gtest.h>

#include <QFile>

#include "formats/folder_list.h"
#include "support/home.h"

namespace qelora::sigsweep {
namespace {

using formats::FolderList;
using test::ScratchPath;
using test::WriteFile;

/// "folder pairs" for each find below the scratch folder "tree".
QString Finds(const ScanSettings& settings, const QSet<QString>& barriers = {}) {
  const QString root = ScratchPath("tree/");
  QStringList finds;
  const auto note = [&](const QString& folder, int pairs) {
    finds << folder.mid(root.size()) + QString::number(pairs);
  };
  RunScan({{root}, barriers}, settings, note, {});
  return finds.join(' ');
}

TEST(Scan, FindsFoldersWithPairsAndFollowsNoLinks) {
  for (const QString name : {"a/1.ana", "a/1.anp", "a/SIG2.ANA", "a/sig2.Anp", "a/deep/x.ana.bak", "a/deep/x.ana.anp",
                             "b/1.ana", "b/2.anp", "c$/1.ana", "c$/1.anp", "mount/1.ana", "mount/1.anp"}) {
    WriteFile(ScratchPath("tree/" + name), {});
  }
  ASSERT_TRUE(QFile::link(ScratchPath("tree/"), ScratchPath("tree/loop")));
  EXPECT_EQ(Finds({}), "a/2 a/deep/1 mount/1");
  EXPECT_EQ(Finds({.include_temporary = 1}, {ScratchPath("tree/mount/")}), "a/2 a/deep/1 c$/1");

  EXPECT_FALSE(PassesFilters("/usr/share/run/", {}));
  EXPECT_TRUE(PassesFilters("/usr/share/run/", {.include_system = 1}));
  EXPECT_TRUE(PassesFilters("/home/usr/run/", {}));
}

TEST(Scan, CountsOnlySignalsOfTheWantedDuration) {
  for (const int seconds : {1, 2, 3, 4}) {
    WriteFile(ScratchPath(QString("tree/s%1/1.anp").arg(seconds)), "name\nFRQ 10\nFORMAT f2\n");
    WriteFile(ScratchPath(QString("tree/s%1/1.ana").arg(seconds)), QByteArray(40 * seconds, 0));
  }
  EXPECT_EQ(Finds({.filter_duration = 1, .min_duration_s = 2, .max_duration_s = 3}), "s2/1 s3/1");
}

TEST(Scan, TakesLocalDisksOnly) {
  const QString table = WriteFile(ScratchPath("mounts"),
                                  "/dev/sda1 / ext4 rw 0 0\nproc /proc proc rw 0 0\nnas:/x /mnt/nas nfs rw 0 0\n"
                                  "/dev/loop0 /snap/a squashfs ro 0 0\n/dev/sdb1 /mnt/my\\040disk xfs rw 0 0\n");
  const ScanArea area = LocalDisks(QFile::encodeName(table));
  EXPECT_EQ(area.roots, (QStringList{"/", "/mnt/my disk/"}));
  EXPECT_TRUE(area.barriers.contains({"/proc/", "/mnt/nas/", "/snap/a/", "/mnt/my disk/"}));
}

TEST(Scan, MarksOnlyFoldersThatWereNeverListedAndDropsDeletedOnes) {
  const QString again = ScratchPath("disk/again/");
  WriteFile(again + "1.ana", {});
  const QString deleted = ScratchPath("disk/") + "deleted/";
  const QString list =
      WriteFile(ScratchPath("list"), ("[n]/away/disk/\n[n]" + deleted + "\n[n]" + again + "\n").toUtf8());
  QStringList known{deleted};
  EXPECT_EQ(MergeAndSaveFolderList(list, {"/new/", again}, known).folders, 3);
  EXPECT_EQ(formats::ReadFolderList(list), (FolderList{{"/new/", true}, {again}, {"/away/disk/"}}));

  ASSERT_TRUE(formats::RemoveFolderList(list));
  EXPECT_TRUE(MergeAndSaveFolderList(list, {}, known).is_saved);
  EXPECT_EQ(formats::ReadFolderList(list), (FolderList{{"/away/disk/"}, {again}}));
}

}  // namespace
}  // namespace qelora::sigsweep
