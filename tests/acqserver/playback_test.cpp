#include <cstring>

#include "platform/text.h"
#include "scenario.h"
#include "support/process.h"

namespace qelora::test {
namespace {

using namespace std::chrono_literals;
using server::PlaybackCommand;
using server::PlaybackMode;

constexpr char kMakeRecord[] = R"(
import sys, numpy as np
def channel(number, header, samples, extension='ana', prefix=b''):
    name = '%ssig%04d.' % (sys.argv[1], number)
    open(name + 'anp', 'w', encoding='cp1251', newline='\r\n').write(header)
    open(name + extension, 'wb').write(prefix + samples.tobytes())
channel(1, 'Шум\nFRQ  1000.0\nFORMAT f2\nABSVOLT 7\nDC 9\nCONVERT м/с\nMAXLEVEL 50\nDATE  03-03-2013\nSTART   7:05:09.250\n',
        np.random.default_rng(1).standard_normal(12050).astype('<f4'))
channel(3, 'DC 5 V\nFRQ 25\nFORMAT i\nABSVOLT 2\nDC 0.5\n', np.arange(-100, 200).astype('<i2'))
channel(7, 'no rate\nFORMAT f2\n', np.ones(10, '<f4'))
channel(8, 'wave\nFRQ 100\n', np.arange(1200).astype('<i2'), 'wav', b'R' * 44)
channel(9, 'fast\nFRQ 100000\nFORMAT i2\n', np.arange(1200000).astype('<i4'))
open(sys.argv[1] + 'GPSData.log', 'w').write('0123456789' * 12)
)";

/// A reading client that also plays the player's part, in file mode on a record of 12 s.
class Playback : public testing::Test {
 protected:
  Playback() {
    RunPython(kMakeRecord, {folder_});
    const QByteArray bytes = ReadFile(folder_ + "sig0001.ana");
    noise_.resize(bytes.size() / sizeof(float));
    std::memcpy(noise_.data(), bytes.data(), bytes.size());
  }

  void Enter(const QString& folder) {
    ASSERT_TRUE(platform::WritePathField(info_.ReaderFolder, folder));
    info_.ReaderMode = PlaybackMode::kEnter;
    ASSERT_TRUE(WaitFor([&] { return info_.ReaderMode == PlaybackMode::kPlayback; }));
  }

  void Command(PlaybackCommand command, float position_s = 0) {
    info_.ReaderPosition = position_s;
    info_.ReaderCommand = command;
    ASSERT_TRUE(WaitFor([&] { return info_.ReaderCommand != command; }));
  }

  /// Asks for one block of these channels, and waits for it.
  void Step(std::initializer_list<int> channels) {
    const float before_s = info_.ReaderPosition;
    for (const int channel : channels) info_.use_marks[channel] = 1;
    for (server::ClientSlotS& slot : info_.ClientSlot) slot.reading = 1;
    ASSERT_TRUE(WaitFor([&] { return info_.ReaderPosition != before_s && info_.playback_busy == 0; }));
  }

  std::vector<float> Noise(int first, int end) const { return {noise_.begin() + first, noise_.begin() + end}; }

  const QString folder_ = ScratchPath("record/");
  std::vector<float> noise_;
  const Rig rig_{{.inputs = {Dc(1)}}};
  Client client_;
  server::ServerInfoS& info_ = client_.PointAllInfo();
};

TEST_F(Playback, PlaysEveryFormatToTheEndAndThenLiveDataReturn) {
  const QSignalSpy modes(&client_, &Client::FileMode);
  const QSignalSpy starts(&client_, &Client::StartFile);
  Enter(folder_);
  ASSERT_EQ(client_.QuanChan(), 5);
  EXPECT_EQ(client_.Commentary(0), "Шум");
  EXPECT_EQ(client_.Conversion(0), "м/с");
  EXPECT_EQ(client_.MaxLevel(0), 50);
  EXPECT_EQ(client_.Conversion(1), "мВ");
  EXPECT_EQ(client_.Frequency(2), 10'000);
  EXPECT_EQ(client_.GetStartTime(), QDateTime(QDate(2013, 3, 3), QTime(7, 5, 9)).toSecsSinceEpoch() + 0.25);

  Command(PlaybackCommand::kStart);
  for (int block = 0; block < 121; ++block) Step({0, 1, 2, 3});
  ASSERT_TRUE(WaitFor([&] { return info_.ReaderCommand == PlaybackCommand::kIdle; }));
  EXPECT_EQ(starts.size(), 1);
  ASSERT_EQ(client_.CurrentTime(0), 12.05) << "the last block is shorter";
  EXPECT_EQ(client_.ReadAt(0, 12.05, 12'050), noise_);
  const auto counts = client_.ReadAt(1, 12, 300);
  for (int i = 0; i < 300; ++i) ASSERT_EQ(counts[i], 2 * (i - 100) + 0.5) << i;
  EXPECT_EQ(client_.CurrentTime(2), 0) << "a header without a rate is not played";
  EXPECT_THAT(client_.ReadAt(3, 12, 2), testing::ElementsAre(1198, 1199));
  EXPECT_EQ(client_.CurrentTime(4), 0) << "nobody read it";
  EXPECT_EQ(client_.GetDataGPS(400), QString("0123456789").repeated(12));

  info_.ReaderMode = PlaybackMode::kLeave;
  ASSERT_TRUE(WaitFor([&] { return modes.size() == 2; }));
  EXPECT_EQ(modes[0][0], 1);
  EXPECT_EQ(modes[1][0], 0);
  ASSERT_EQ(client_.QuanChan(), 1);
  const auto is_live = testing::FloatNear(1000, 0.2f);
  // A module that takes long to start leaves a gap behind time zero.
  EXPECT_THAT(client_.ReadAt(0, 0.1, 2500), testing::Each(testing::AnyOf(testing::IsNan(), is_live)));
  EXPECT_THAT(client_.ReadNext(0, 2500), testing::Each(is_live));
  EXPECT_NEAR(client_.GetStartTime(), QDateTime::currentSecsSinceEpoch(), 60);
}

TEST_F(Playback, WaitsForEveryReaderAndForTheEndOfAPause) {
  Client second;
  Enter(folder_);
  Command(PlaybackCommand::kStart, 2);
  const auto stays_at = [&](double time_s) {
    ASSERT_EQ(client_.NumFileUsed(0), 0);
    RunEventsFor(100ms);
    EXPECT_EQ(client_.CurrentTime(0), time_s);
  };
  stays_at(2);
  info_.reader_paused = 1;
  RunEventsFor(20ms);
  ASSERT_EQ(second.NumFileUsed(0), 0);
  stays_at(2);
  info_.reader_paused = 0;
  ASSERT_TRUE(WaitFor([&] { return client_.CurrentTime(0) > 2 && info_.playback_busy == 0; }));
  stays_at(2.1);
  EXPECT_EQ(client_.ReadAt(0, 2.1, 100), Noise(2000, 2100));

  Step({0});
  Step({4});
  EXPECT_EQ(client_.CurrentTime(4), 2.3) << "a channel joins where playback stands";
  EXPECT_EQ(client_.ReadAt(4, 2.3, 10'000).front(), 220'000);
}

TEST_F(Playback, AChannelThatIsTakenUpLaterStandsWithTheOthersAndComesWithItsPast) {
  Enter(folder_);
  Command(PlaybackCommand::kStart);
  client_.WaitUntil(0, 3);
  EXPECT_GE(client_.CurrentTime(3), 2.9);
  Step({0, 3});
  const auto expect_past = [&](int size) {
    const double now_s = client_.CurrentTime(3);
    const std::vector<float> counts = client_.ReadAt(3, now_s, size);
    for (int i = 0; i < size; ++i) ASSERT_EQ(counts[i], std::round(100 * now_s) - size + i);
  };
  expect_past(200);

  Command(PlaybackCommand::kStop);
  Command(PlaybackCommand::kStart, 8);
  Step({0});
  Step({0, 3});
  expect_past(700);
}

TEST_F(Playback, AProgramThatIsHeldUpAmidTheCallsForItsChannelsMissesNoBlock) {
  Enter(folder_);
  Command(PlaybackCommand::kStart);
  ASSERT_EQ(client_.NumFileUsed(3), 0);
  client_.WaitUntil(0, 0.5);
  EXPECT_GE(client_.CurrentTime(3), 0.5);
}

TEST_F(Playback, ASeekPreloadsWhatComesBeforeItsTarget) {
  Enter(folder_);
  Command(PlaybackCommand::kStop);
  const QSignalSpy times(&client_, &Client::SetTime);
  const QSignalSpy modified(&client_, &Client::Modify);
  for (const int channel : {0, 4}) client_.NumFileUsed(channel);
  Command(PlaybackCommand::kSeek, 3.7f);
  ASSERT_TRUE(WaitFor([&] { return !times.empty() && client_.CurrentTime(0) > 0; }));
  EXPECT_EQ(times.last()[0], 3.0f);
  EXPECT_EQ(modified.last()[0], 3);
  EXPECT_EQ(client_.CurrentTime(0), 3.701);
  EXPECT_EQ(client_.ReadAt(0, 3.701, 3701), Noise(0, 3701));
  EXPECT_EQ(client_.ReadAt(4, 3.701, 200'000).front(), 170'100) << "more than a ring was loaded";

  Command(PlaybackCommand::kStart, 3);
  Step({0});
  EXPECT_EQ(client_.CurrentTime(0), 3.1);
  EXPECT_EQ(client_.ReadAt(0, 3.1, 3100), Noise(0, 3100)) << "a start keeps the preloaded samples";
}

TEST_F(Playback, LiveDataReturnWhenThePlayerIsKilled) {
  Process player("client_peer");
  player.WriteLine("connect");
  ASSERT_EQ(player.ReadLine(), "0");
  platform::WriteField(info_.ClientSlot[2].program_path, u"/opt/reader.exe");
  Enter(folder_);
  player.Kill();
  ASSERT_TRUE(WaitFor([&] { return info_.ReaderMode == PlaybackMode::kLive; }));
  EXPECT_THAT(client_.ReadNext(0, 100), testing::Each(testing::FloatNear(1000, 0.2f)));
}

TEST_F(Playback, AFolderWithoutHeadersHasOneBlankChannelBesideThePublishedOnes) {
  Publisher publisher("mine", 500);
  publisher.Append(Noise(0, 5000));
  Enter(ScratchPath("nothing/"));
  Command(PlaybackCommand::kStart);
  EXPECT_EQ(info_.ReaderCommand, PlaybackCommand::kIdle);
  ASSERT_EQ(client_.QuanChan(), 2);
  EXPECT_EQ(client_.Frequency(1), 500);
  EXPECT_EQ(client_.CurrentTime(1), 0);
  ASSERT_EQ(publisher.PutData(0, 1, Noise(100, 600)), 0);
  EXPECT_EQ(client_.ReadAt(1, 1, 500), Noise(100, 600));
}

}  // namespace
}  // namespace qelora::test
