#include <gmock/gmock.h>

#include <QTest>
#include <atomic>
#include <cmath>

#include "measurements/scalereader/frame_decoder.h"
#include "measurements/scalereader/main_dialog.h"
#include "measurements/scalereader/worker.h"
#include "platform/text.h"
#include "server/shared/shared_state.h"
#include "support/client/client.h"
#include "support/home.h"
#include "support/instrument/hosted_program.h"
#include "support/instrument/running_dialog.h"
#include "support/instrument/scenario.h"
#include "support/process.h"
#include "support/rig.h"
#include "support/serial/serial_peer.h"
#include "support/watch/watch.h"

namespace qelora::scalereader {
namespace {

using namespace test;

constexpr char kChannelName[] = "Весы RS-232";

QByteArray Frame(int count, int flags) {
  QByteArray frame(1, '\xCD');
  for (int digit = 0; digit < 5; ++digit, count /= 10) frame += static_cast<char>(count % 10);
  return frame + QByteArray(13, '\x20') + static_cast<char>(flags);
}

/// Scales that count tenths of a gram. They start in the middle of a frame, and send faster than real ones.
class SimulatedScales {
 public:
  explicit SimulatedScales(const QString& port_name) : peer_(port_name, [this](const QByteArray&) { return Send(); }) {}

  std::atomic<int> tenths = -125;
  std::atomic<bool> silent = false;
  std::atomic<int> frames_sent = 0;

 private:
  QByteArray Send() {
    if (silent) return {};
    const int weight = tenths;
    return Frame(std::abs(weight), weight < 0 ? 9 : 8).mid(frames_sent++ == 0 ? 7 : 0);
  }

  SerialPeer peer_;
};

QELORA_INSTRUMENT_SCENARIO(
    scalereader, .settings_file = nullptr, .block_size = 332, .copy_data_code = 3, .family = frame::Family::kOlder,
    .probe = {328, 7}, .panel_switch = nullptr,
    .set_up = []() -> std::shared_ptr<void> { return std::make_shared<SimulatedScales>("COM1"); });

TEST(FrameDecoder, TakesTheNewestValidFrameHoweverTheStreamIsCut) {
  const QByteArray marker_inside = Frame(77, 0).replace(8, 6, Frame(0, 0).left(6));
  const struct {
    QByteArray stream;
    std::optional<float> grams;
  } cases[] = {
      {Frame(125, 0), 125},
      {Frame(125, 8), 12.5},
      {Frame(99'999, 0xF7), -99'999},
      {Frame(1, 0).mid(7) + Frame(2, 0) + Frame(125, 9) + Frame(3, 0).left(19), -12.5},
      {Frame(4, 0) + Frame(5, 0).replace(3, 1, "\x0A"), 4},
      {Frame(1234, 8).remove(9, 1) + Frame(1234, 8), 123.4f},
      {"\xCD\xCD noise" + Frame(6, 0), 6},
      {marker_inside + marker_inside, 77},
      {QByteArray(40, '\xCD'), std::nullopt},
  };
  for (const auto& [stream, grams] : cases) {
    for (const int piece : {1, 25, 1000}) {
      for (const char* next : {"\xCD", ""}) {
        FrameDecoder decoder;
        std::optional<float> newest;
        for (int start = 0; start < stream.size(); start += piece) {
          if (const auto found = decoder.Feed(stream.mid(start, piece))) newest = found;
        }
        if (const auto found = decoder.Feed(next)) newest = found;
        EXPECT_EQ(newest, grams) << stream.toHex().data() << " in pieces of " << piece;
      }
    }
  }
}

TEST(FrameDecoder, ACutLineGivesNoFalseWeight) {
  const QByteArray frame = Frame(1234, 8);
  for (int cut = 0; cut < frame.size(); ++cut) {
    for (int back = 0; back < frame.size(); ++back) {
      FrameDecoder decoder;
      int found = 0;
      for (const char byte : frame + frame.left(cut) + frame.mid(back) + frame + frame) {
        const std::optional<float> grams = decoder.Feed({&byte, 1});
        if (!grams) continue;
        EXPECT_EQ(grams, 123.4f) << cut << ' ' << back;
        ++found;
      }
      EXPECT_GE(found, 1) << cut << ' ' << back;
    }
  }
}

TEST(FrameDecoder, ADamagedByteGivesNoFalseWeightAndANewOneCountsFromItsSecondFrame) {
  const QByteArray frame = Frame(1234, 8);
  for (int bit = 0; bit < 8 * frame.size(); ++bit) {
    QByteArray damaged = frame;
    damaged[bit / 8] = static_cast<char>(damaged[bit / 8] ^ 1 << bit % 8);
    FrameDecoder decoder;
    decoder.Feed(frame + frame + frame);
    for (const char byte : damaged + frame + frame) EXPECT_EQ(decoder.Feed({&byte, 1}).value_or(123.4f), 123.4f) << bit;
  }
  FrameDecoder decoder;
  EXPECT_EQ(decoder.Feed(frame + frame + frame + Frame(5, 0) + Frame(5, 0) + "\xCD"), 5);
}

class Scalereader : public testing::Test {
 protected:
  Rig rig_{RigModule{.inputs = {Sine(50, 1)}}};
  SerialPeer talker_{"COM1", [](const QByteArray&) { return QByteArray("$GPGGA,,,,\r\n"); }};
};

TEST_F(Scalereader, ShowsANegativeWeightAndPublishesANewOneWithinTwoSeconds) {
  SimulatedScales scales("COM12");
  Client client;
  RunningDialog<MainDialog> dialog;
  ASSERT_TRUE(WaitForReading(Control(dialog, "weight"), -12.5, 0));
  const int channel = client.WaitForChannel(kChannelName);
  EXPECT_EQ(client.Conversion(channel), "г");
  EXPECT_EQ(client.Frequency(channel), 25'000);
  EXPECT_EQ(client.MaxLevel(channel), 100'000);
  EXPECT_EQ(client.MinLevel(channel), 0.1f);
  ASSERT_TRUE(WaitFor([&] { return client.CurrentTime(channel) > 0 && scales.frames_sent > 400; }));
  EXPECT_EQ(std::ranges::count(client.ReadNext(channel, 30'000), -12.5f), 30'000);
  EXPECT_EQ(platform::ReadField(dialog.settings().port_name), "COM12");

  // A loaded machine may hold up any one change; a reader that has fallen behind is late with all.
  double delay_s = 1e9;
  for (int grams = 4000; grams < 4010 && delay_s >= 2; ++grams) {
    const double changed_s = client.CurrentTime(0);
    scales.tenths = grams * 10;
    ASSERT_TRUE(WaitFor([&] { return client.ReadAt(channel, client.CurrentTime(channel), 1)[0] == grams; }));
    delay_s = client.CurrentTime(0) - changed_s;
  }
  EXPECT_LT(delay_s, 2);
  EXPECT_TRUE(WaitForReading(Control(dialog, "weight"), 3000, 0));

  scales.silent = true;
  EXPECT_EQ(client.ReadNext(channel, 25'000).back(), scales.tenths / 10);
  EXPECT_TRUE(WaitFor([&] { return std::isnan(client.ReadAt(channel, client.CurrentTime(channel), 1)[0]); }));
  scales.silent = false;
  EXPECT_TRUE(client.WaitForLevel(kChannelName, 25'000, scales.tenths / 10, 0));
  QTest::keyClick(&dialog, Qt::Key_Return);
  EXPECT_TRUE(dialog.IsClosing());
}

TEST_F(Scalereader, FindsScalesThatSendASingleFrameWhileItListens) {
  const SerialPeer scales("COM2", [next = QDeadlineTimer(0)](const QByteArray&) mutable {
    if (!next.hasExpired()) return QByteArray();
    next.setRemainingTime(3000);
    return Frame(125, 8);
  });
  std::atomic<float> weight = 0;
  const std::jthread reader([&](const std::stop_token& stop) {
    const ScaleHandlers handlers{.on_found = [](const auto&) {}, .on_weight = [&](float newest) { weight = newest; }};
    while (!stop.stop_requested()) ReadScales(stop, handlers);  // A search may also fall between two frames.
  });
  EXPECT_TRUE(WaitFor([&] { return weight == 12.5f; }));
}

TEST_F(Scalereader, HasNoWeightFromBeforeASilence) {
  std::atomic<int> grams = 500;
  std::atomic<bool> silent = false;
  const SerialPeer scales("COM2", [&, next = QDeadlineTimer(0)](const QByteArray&) mutable {
    if (silent || !next.hasExpired()) return QByteArray();
    next.setRemainingTime(400);
    return Frame(grams, 0);
  });
  std::atomic<float> weight = 0;
  std::atomic<bool> is_old_back = false;
  const std::jthread reader(ReadScales, ScaleHandlers{.on_found = [](const auto&) {},
                                                      .on_weight =
                                                          [&](float newest) {
                                                            is_old_back = is_old_back || (grams == 0 && newest == 500);
                                                            weight = newest;
                                                          }});
  ASSERT_TRUE(WaitFor([&] { return weight == 500; }));
  silent = true;
  ASSERT_TRUE(WaitFor([&] { return std::isnan(weight); }));
  grams = 0;
  silent = false;
  EXPECT_TRUE(WaitFor([&] { return weight == 0; }));
  EXPECT_FALSE(is_old_back);
}

TEST_F(Scalereader, GoesOnWithScalesThatComeBackAtAnotherPort) {
  std::optional<SimulatedScales> scales("COM12");
  RunningDialog<MainDialog> dialog;
  ASSERT_TRUE(WaitForReading(Control(dialog, "weight"), -12.5, 0));
  scales.reset();
  scales.emplace("COM3").tenths = 420;
  EXPECT_TRUE(WaitForReading(Control(dialog, "weight"), 42, 0));
  EXPECT_TRUE(WaitFor([&] { return platform::ReadField(dialog.settings().port_name) == "COM3"; }));
}

TEST_F(Scalereader, FollowsTheRateOfTheFirstChannelAndGoesOnWithoutIt) {
  SimulatedScales scales("COM2");
  Client client;
  Process program("scalereader");
  client.WaitForChannel(kChannelName);
  rig_.Rewrite({.rate_hz = 5000, .inputs = {Sine(50, 1)}});
  EXPECT_TRUE(WaitFor([&] {
    const int channel = client.FindChannelByName(kChannelName).value_or(-1);
    std::vector<float> second(5000);
    return client.Frequency(channel) == 5000 && client.GetData(channel, 0, client.CurrentTime(channel), second) == 0 &&
           std::ranges::count(second, -12.5f) == 5000;
  }));

  rig_.UnplugAll();
  ASSERT_TRUE(WaitFor([&] { return client.Kind(0) == dataport::ChannelKind::kGone; }));
  client.WaitSeconds(client.WaitForChannel(kChannelName), 2.5);
}

TEST_F(Scalereader, KeepsTheWeightWhileOutputsAndModulesComeAndGo) {
  SimulatedScales scales("COM2");
  Client client;
  Process program("scalereader");
  Watch watch;
  watch.AddChannel(client, kChannelName, Near(-12.5, 0));
  const auto expect_to_go_on = [&] {
    for (const double end_s = client.WorkingTime() + 1.5; client.WorkingTime() < end_s; watch.Look()) {
      RunEventsFor(std::chrono::milliseconds(50));
    }
    watch.Forget();
    EXPECT_TRUE(WaitFor([&] { return watch.Look(), watch.IsRight(); }));
  };
  expect_to_go_on();
  watch.Judge();
  const RigModule second{.type = 8, .rate_hz = 5000, .inputs = {Dc(1)}, .dac_outputs = 1};
  rig_.Rewrite({{.inputs = {Sine(50, 1)}}, second});
  expect_to_go_on();
  server::SharedState::Open()->ledger().drifted_ms[1] = 500;
  EXPECT_EQ(client.ClockLag(client.WaitForChannel(kChannelName), 1, HUGE_VAL), -0.5) << "It goes by the other module.";
  {
    Process generator("client_peer");
    generator.WriteLine("dac 0");
    EXPECT_EQ(generator.ReadLine(), "0");
    expect_to_go_on();
  }
  rig_.Rewrite(second);
  expect_to_go_on();
  rig_.UnplugAll();
  expect_to_go_on();
  EXPECT_THAT(watch.Faults(), testing::IsEmpty());
}

TEST(ScalereaderAlone, PublishesOnAServerWithoutModules) {
  SimulatedScales scales("COM1");
  Process program("scalereader");
  Client client;
  client.WaitForChannel(kChannelName);
  ASSERT_TRUE(WaitFor([&] { return client.QuanChan() == 1 && client.CurrentTime(0) > 0; }));
  EXPECT_EQ(client.ReadAt(0, client.WaitSeconds(0, 1.5), 1)[0], -12.5);
}

TEST_F(Scalereader, HandsTheWeightToAHostAndThenWritesNoFile) {
  SimulatedScales scales("COM2");
  HostedProgram program("scalereader");
  EXPECT_TRUE(program.WaitForValue(-12.5, 0));
  program.Stop();
  EXPECT_FALSE(QFile::exists(RecordFilePath()));
}

TEST_F(Scalereader, SaysThatThereAreNoScalesAndClosesAndKeepsFourWordsOfItsFile) {
  WriteFile(RecordFilePath(), frame::ToBytes(Record{1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13}));
  {
    RunningDialog<MainDialog> dialog;
    EXPECT_EQ(Control<activex::CLampctlCtrl>(dialog, "weight").Value(), 0);
    const auto search = [&] { EXPECT_TRUE(WaitFor([&] { return dialog.IsClosing(); })); };
    EXPECT_TRUE(InModalDialog(search, [](QWidget& box) { EXPECT_EQ(TextOf(box), "Весы не найдены"); }));
  }
  EXPECT_EQ(ReadFile(RecordFilePath()), frame::ToBytes(Record{1, 2, 0, 0, 0, 0, 7, 0, 9}));
}

}  // namespace
}  // namespace qelora::scalereader
