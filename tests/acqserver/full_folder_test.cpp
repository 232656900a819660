#include <QFile>

#include "scenario.h"
#include "support/process.h"

namespace qelora::test {
namespace {

/// The home's runtime folder is a disk of 12 MB: room for the blocks and six channels.
class SmallRuntimeFolder : public testing::Test {
 protected:
  void SetUp() override {
    const QString script = R"(mount -t tmpfs -o size=12m none "$0" && mkdir "$0/run" && echo ready && exec cat)";
    mounter_.emplace("/usr/bin/unshare", QStringList{"-rm", "sh", "-c", script, ScratchPath("disk/")});
    if (mounter_->ReadLine() != "ready") GTEST_SKIP() << "this user may not mount in a namespace of their own";
    folder_ = QString("/proc/%1/root").arg(mounter_->Id()) + ScratchPath("disk/") + "run";
    qputenv("QELORA_RUNTIME", QFile::encodeName(folder_));
  }

  /// Takes all the room that is left.
  void Fill() const {
    QFile ballast(folder_ + "/ballast");
    ASSERT_TRUE(ballast.open(QFile::WriteOnly | QFile::Unbuffered));
    while (ballast.write(QByteArray(4096, 'x')) > 0) continue;
  }

  std::optional<Process> mounter_;
  QString folder_;
};

TEST_F(SmallRuntimeFolder, ChannelsWithoutRoomAreRefusedAndTheOthersGoOn) {
  const Rig rig({.rate_hz = 100'000, .inputs = QStringList(10, Ramp())});
  Client client;
  ASSERT_EQ(client.QuanChan(), 6);
  EXPECT_EQ(CountInJournal(folder_ + "/. Не созданы каналы: Sig_1_7, Sig_1_8, Sig_1_9, Sig_1_10"), 1);

  Fill();
  Process publisher("client_peer");
  publisher.WriteLine("ramp late 1 10");
  EXPECT_EQ(publisher.ReadLine().toInt(), dataport::WriteCode::kNotListed);
  EXPECT_EQ(CountInJournal("Не созданы каналы"), 2);
  client.WaitSeconds(5, 3);  // A lap of the ring.
  EXPECT_TRUE(IsRamp(client.ReadNext(5, 10'000), client.MinLevel(5)));
}

TEST_F(SmallRuntimeFolder, AStartWithoutRoomIsRefusedInWords) {
  Fill();
  EXPECT_EQ(Process("acqserver").WaitForExit(), EXIT_FAILURE);
  EXPECT_EQ(CountInJournal("acqserver.exe: Нет места в рабочей папке " + folder_), 1);
}

}  // namespace
}  // namespace qelora::test
