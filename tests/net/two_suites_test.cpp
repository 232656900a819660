#include <QVersionNumber>

#include "link_test.h"
#include "server/shared/server_info.h"
#include "support/instrument/hosted_program.h"
#include "support/instrument/lagging_record.h"

namespace qelora::test {
namespace {

/// The other computer measures a tone and sends it; this one has no modules, and fetches it.
class TwoSuites : public LinkTest {
 protected:
  void SetUp() override {
    LinkTest::SetUp();
    if (IsSkipped()) return;
    client_.emplace();
    AwaitNoNetpublish();
    far_.emplace().Visit([&] {
      rig_.emplace(RigModule{.inputs = {Sine(1000, 1), Dc(0)}, .channels = {{"tone"}, {"idle"}}});
      keeper_.emplace("client_peer").WriteLine("dac -1");  // Keeps the server, but playback does not wait for it.
      ASSERT_EQ(keeper_->ReadLine(), "0");
      Client().WaitForChannel("tone");
      AwaitNoNetpublish();
    });
    StartSender();
  }

  void TearDown() override {
    if (far_) far_->Visit([&] { rig_.reset(); });
  }

  void StartSender() {
    far_->Visit([&] {
      sender_.emplace(OtherComputer::kRunner, far_->Command("netpublish"));
      EXPECT_TRUE(sender_->WaitForText("description", " ip:10.8.0.2"));
    });
  }

  /// Waits until the newest samples of a channel are a 1000 Hz tone of that RMS value.
  bool Hears(const QString& name, double rms) {
    return WaitFor([&] {
      std::vector<float> block(2500);
      const int channel = client_->FindChannelByName(name).value_or(-1);
      return client_->GetStatus(channel) == 0 &&
             client_->GetSamples(channel, 0, client_->CurrentSample(channel), block) == 0 &&
             std::abs(Rms(block) / rms - 1) < 0.001;
    });
  }

  /// The tone's line in dB, in the current home.
  static double AnalysedLevel() {
    HostedProgram analyser("narrowspec");
    for (const auto& [code, value] : {std::pair{3, 0.1}, {0, 0}, {1, 0}, {8, 500}, {7, 0}})
      analyser.SetParam(code, value);
    std::vector<float> levels;
    while (!(levels = analyser.NextResult(7)).empty() && levels.size() != 250) continue;
    return analyser.NextResult(7).at(20);
  }

  std::optional<Client> client_;
  std::optional<OtherComputer> far_;
  std::optional<Rig> rig_;
  std::optional<Process> keeper_;
  std::optional<RemoteWindow> sender_;
};

TEST_F(TwoSuites, ASenderIsDiscoveredAnalysedLostFoundAndNeverFedBack) {
  RemoteWindow fetch("netfetch");
  fetch.Press("Обновить");
  ASSERT_TRUE(fetch.WaitForText("senders", " ip:10.8.0.2\t10.8.0.2\t2\t~1.53 М"));
  fetch.OpenContextMenu(OtherComputer::kAddress);
  fetch.Press("Подключиться");
  ASSERT_TRUE(Hears("tone", 707.1));
  EXPECT_TRUE(client_->GroupName(0).contains(" ip:10.8.0.2(10.8.0.2);"));
  client_->WaitSeconds(0, 1);
  double level_there = 0;
  far_->Visit([&] { level_there = AnalysedLevel(); });
  EXPECT_GT(level_there, 50);
  EXPECT_NEAR(AnalysedLevel(), level_there, 0.001);

  sender_->process().Kill();
  EXPECT_TRUE(WaitFor([&] { return client_->GetStatus(0) == 5; }));
  StartSender();
  EXPECT_TRUE(Hears("tone", 707.1));
  client_->WaitSeconds(0, 0.2);

  const Process relay("netpublish");
  far_->Visit([&] {
    RemoteWindow back(OtherComputer::kRunner,
                      far_->Command("netfetch", {OtherComputer::kOurAddress, OtherComputer::kAddress}));
    EXPECT_TRUE(Tells(back, OtherComputer::kOurAddress, "Обнаружено рекурсивное соединение"));
    EXPECT_TRUE(Tells(back, OtherComputer::kAddress, "Обнаружено соединение с локальным передатчиком"));
    EXPECT_EQ(Client().QuanChan(), 2);
  });
}

TEST_F(TwoSuites, SamplesComeAgainAsSoonAsTheNetworkIsBack) {
  if (QVersionNumber::fromString(QSysInfo::kernelVersion()) < QVersionNumber(6, 15)) GTEST_SKIP() << "older Linux";
  const Process fetch("netfetch", {OtherComputer::kAddress});
  ASSERT_TRUE(Hears("tone", 707.1));
  // The other computer does not see it, as if a cable behind a switch were pulled. Left to itself, the system would
  // then pause until the 26th second.
  const QString outage = "PATH=$PATH:/usr/sbin; ip address $0 10.8.0.1/24 dev near";
  ASSERT_EQ(Process("/bin/sh", {"-c", outage, "delete"}).WaitForExit(), 0);
  std::this_thread::sleep_for(std::chrono::seconds(14));
  ASSERT_EQ(Process("/bin/sh", {"-c", outage, "add"}).WaitForExit(), 0);
  const double before_s = client_->CurrentTime(0);
  EXPECT_TRUE(WaitFor([&] { return client_->CurrentTime(0) > before_s; }, std::chrono::seconds(8)));
}

TEST_F(TwoSuites, PlaybackThereIsHeardAndPlaybackHereSuspendsTheChannels) {
  const Process fetch("netfetch", {OtherComputer::kAddress});
  ASSERT_TRUE(Hears("tone", 707.1));

  // The sender is the only reader there, so nothing else makes the server play the second channel.
  std::optional<LaggingRecord> record;
  far_->Visit([&] {
    dataport::CDataportCtrl player;
    record.emplace(player);
    server::ServerInfoS& info = player.PointAllInfo();
    ASSERT_TRUE(WaitFor([&] { return info.ReaderMode == server::PlaybackMode::kPlayback; }));
    info.ReaderCommand = server::PlaybackCommand::kStart;
  });
  EXPECT_TRUE(Hears("Tone2", 0.7071));
  far_->Visit([] { dataport::CDataportCtrl().PointAllInfo().ReaderMode = server::PlaybackMode::kLeave; });
  ASSERT_TRUE(Hears("tone", 707.1));

  const LaggingRecord own_record(*client_);
  client_->WaitForChannel("Tone2");
  client_->WaitForNoChannel("tone");
  client_->PointAllInfo().ReaderMode = server::PlaybackMode::kLeave;
  EXPECT_TRUE(Hears("tone", 707.1));
}

}  // namespace
}  // namespace qelora::test
