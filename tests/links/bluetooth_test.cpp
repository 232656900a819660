// Bluetooth links in the real host, on the rig's radio.

#include "links/helpers.h"
#include "platform/window.h"
#include "qxadc/device_change.h"
#include "support/client/measuring.h"
#include "support/wire.h"

namespace qelora::test {
namespace {

using namespace qxadc;

int OltraMode(int slot, int mode) {
  return QxbthOpen(10, slot, kLongTimeout, kLongTimeout, mode);
}

RigModule Oltra(int serial, const QStringList& inputs, const QString& wire_keys) {
  return OnBluetooth({.type = 10, .serial = serial, .rate_hz = 5'000, .inputs = inputs}, wire_keys);
}

/// What a listing of one slot finds: the serial number, or the negative result.
int SerialIn(int slot) {
  DeviceInfoBlock block{};
  int result = OltraMode(slot, kBthOpen);
  if (result == kOk) result = QxbthGetInfo(10, slot, 0, &block);
  EXPECT_EQ(QxOpen(10, slot), kNotReady) << "only a selected module can be used";
  EXPECT_EQ(QxbthClose(10, slot, 0), kOk);
  return result == kOk ? block.sync_words[3] : -result;
}

TEST(BluetoothLink, ASearchFillsTheSlotsAndASelectedModuleIsMeasured) {
  const QString waits = R"("open": false)";
  const Rig rig({Oltra(101, {Dc(0)}, waits), OnBluetooth({.type = 13, .rate_hz = 40'000, .inputs = {Dc(0)}}, waits),
                 Oltra(102, {Sine(kToneHz, 1)}, waits)});
  Client client;
  int radios = 0;
  EXPECT_EQ(QxbthCountRadios(&radios), kOk);
  EXPECT_EQ(radios, 1);
  EXPECT_EQ(OltraMode(11, kBthSearch), 256);
  ASSERT_EQ(OltraMode(1, kBthSearch), kOk);
  EXPECT_EQ(OltraMode(0, kBthOpen), 257);
  EXPECT_EQ(OltraMode(0, kBthEnable), 257);
  EXPECT_THAT((std::vector{SerialIn(0), SerialIn(1), SerialIn(2), SerialIn(10)}),
              testing::ElementsAre(101, 102, -2048, -2048));
  EXPECT_EQ(OltraMode(0, kBthSelect + 3), kOk);
  EXPECT_EQ(SerialIn(0), -2048);

  EXPECT_EQ(OltraMode(0, kBthSelect + 1), kOk);
  ASSERT_EQ(OltraMode(0, kBthOpen), kOk);
  EXPECT_THAT((std::vector{QxbthGetReady(10, 0), QxbthGetReady(10, 1), QxbthGetReady(10, 2), QxbthGetReady(10, 11),
                           QxbthGetReady(13, 0)}),
              testing::ElementsAre(0, 0, 1, 256, 1));
  int serial = 0;
  EXPECT_EQ(QxGetSerialNumberDSP(10, 1, &serial), kOk);
  EXPECT_EQ(serial, 102);
  EXPECT_STREQ(BlockOf(10, 1).name, "Oltra");
  ExpectTone(client, client.WaitForChannel("Sig_1_1"));

  const DeviceInfoBlock both{};
  EXPECT_EQ(QxbthStop(10, 0, kLongTimeout, &both), kOk);
  EXPECT_EQ(OltraMode(0, kBthDisable), 257);
  EXPECT_EQ(QxbthClose(10, 0, 0), kOk);
  EXPECT_EQ(QxbthStop(10, 0, 0, &both), kNotReady);
  client.WaitForNoChannel("Sig_1_1");
}

TEST(BluetoothLink, ASearchTellsWhyItFindsNothing) {
  const Rig rig(OnBluetooth({.type = 13, .rate_hz = 40'000, .inputs = {Dc(0)}}, R"("open": false)"));
  EXPECT_EQ(OltraMode(0, kBthSearch), 5);
  rig.Rewrite(Oltra(101, {Dc(0)}, R"("open": false, "down": true)"));
  EXPECT_TRUE(WaitFor([] { return OltraMode(0, kBthSearch) == 4; }));
  rig.UnplugAll();
  EXPECT_TRUE(WaitFor([] { return OltraMode(0, kBthSearch) == 2; }));
}

TEST(BluetoothLink, EightInputsArePairedAndLostFramesBecomeZeros) {
  const CommandTrace trace;
  const Rig rig(Oltra(101, QStringList(8, Dc(1)), R"("lose": {"after": 16, "count": 3}, )" + trace.Key()));
  ASSERT_EQ(QxSetChannelADC(10, 0, 0x0F), kOk);
  ASSERT_EQ(AdcStart(10, 0), kOk);
  EXPECT_EQ(WordAt(trace.Commands().back(), 20), 0xAA);
  const std::span words = FirstWords(10, 0, 30 * 252);
  EXPECT_EQ(std::ranges::count(words, 0), 756);
  EXPECT_EQ(std::ranges::count(words.subspan(16 * 252, 756), 0), 756);
  DeviceInfoBlock block;
  ASSERT_EQ(QxGetInfo(10, 0, &block), kOk);
  EXPECT_EQ(block.adc_channel_mask, 0x0Fu);
}

TEST(BluetoothLink, AStreamSurvivesOtherUsersAndCommandsAndResumesAfterACut) {
  const Rig rig(Oltra(101, {Ramp()}, ""));
  std::vector<DeviceChange> notices;
  ASSERT_EQ(AdcStart(10, 0), kOk);
  const platform::Window window("notices", [&](const platform::Message& message) {
    if (message.id == kDeviceChangeMessage) notices.push_back(static_cast<DeviceChange>(message.wparam));
    return 0;
  });
  OltraMode(0, kBthEnable);
  OtherUser other(10, 0);
  EXPECT_EQ(other.Ask("bthopen"), kOk);
  EXPECT_EQ(other.Ask("bthclose"), kOk);
  ASSERT_EQ(QxSetDigOutEnable(10, 0, 0x3FFF), kOk);
  for (int word = 1, read = 0; BlockOf(10, 0).adc_position < 3'000 || word < 20; word = word % 0x3FFF + 1) {
    ASSERT_EQ(QxSetDigOutput(10, 0, word), kOk);
    ASSERT_EQ(QxGetDigInput(10, 0, &read), kOk);
    ASSERT_EQ(read, word);
  }
  const auto expect_ramp = [] {
    const std::span words = FirstWords(10, 0, BlockOf(10, 0).adc_position + 1'000);
    for (std::size_t n = 0; n < words.size(); ++n) ASSERT_EQ(words[n], n % 32768);
  };
  expect_ramp();

  rig.Rewrite(Oltra(101, {Ramp()}, R"("down": true)"));
  ASSERT_TRUE(WaitFor([] { return QxbthGetReady(10, 0) == kLinkCommandLost; }));
  rig.Rewrite(Oltra(101, {Ramp()}, ""));
  ASSERT_TRUE(WaitFor([&] { return QxbthGetReady(10, 0) == kLinkReady && notices.size() >= 2; }));
  EXPECT_THAT(notices, testing::ElementsAre(DeviceChange::kRemoval, DeviceChange::kArrival));
  expect_ramp();
}

TEST(BluetoothLink, AfterACutTheServerHasBothRingsOnOneTickAgain) {
  const RigModule looped{.type = 10, .rate_hz = 5'000, .inputs = {Loop()}, .dac_outputs = 1, .dac_rate_hz = 10'000};
  const Rig rig(OnBluetooth(looped));
  Client client;
  ExpectSineComesBack(client, looped.dac_rate_hz, [&] {
    rig.Rewrite(OnBluetooth(looped, R"("down": true)"));
    client.WaitForNoChannel("Sig_1_1");
    rig.Rewrite(OnBluetooth(looped));
    client.WaitSeconds(client.WaitForChannel("Sig_1_1"), 0.1);
  });
}

TEST(BluetoothLink, ExclusiveAccessGivesItsHolderAnOscsFramesInTurn) {
  const CommandTrace trace;
  const Rig rig(OnBluetooth({.type = 13, .rate_hz = 40'000, .inputs = {Dc(0)}}, trace.Key()));
  ASSERT_EQ(QxExclusive1Open(13, 0), kOk);
  constexpr int kOutputWord = 220 - offsetof(CardCommand, payload);
  CardCommand frame{.code = CommandCode{2}};
  int size = sizeof frame;
  for (const int word : {5, 6}) {
    frame.payload[kOutputWord] = word;
    ASSERT_EQ(QxSendCommand(13, 0, &frame, &size), kOk);
  }
  for (const int word : {5, 6}) {
    ASSERT_EQ(QxReceiveCommand(13, 0, &frame, &size), kOk);
    EXPECT_EQ(frame.payload[kOutputWord], word);
  }
  ASSERT_EQ(QxExclusive1Close(13, 0), kOk);

  OtherUser holder(13, 0);
  ASSERT_EQ(holder.Ask("exclusive"), kOk);
  const std::size_t commands = trace.Commands().size();
  QxbthOpen(13, 0, kLongTimeout, kLongTimeout, kBthEnable);
  ASSERT_EQ(QxbthOpen(13, 0, kLongTimeout, kLongTimeout, kBthOpen), kOk);
  DeviceInfoBlock block{};
  EXPECT_EQ(QxbthGetInfo(13, 0, 0, &block), kOk);
  EXPECT_EQ(block.adc_rate_hz, 40'000);
  EXPECT_EQ(trace.Commands().size(), commands) << "nothing falls among the holder's frames";
}

}  // namespace
}  // namespace qelora::test
