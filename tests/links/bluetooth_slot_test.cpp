// The Bluetooth library, byte by byte, and both libraries against noise.

#include <sys/socket.h>

#include <mutex>
#include <random>

#include "drivers/btlink/library.h"
#include "drivers/common/driver_module.h"
#include "drivers/ethlink/library.h"
#include "drivers/link/slot_driver.h"
#include "links/scripted_module.h"
#include "qxadc/qxadc.h"

namespace qelora::test {
namespace {

namespace btlink = drivers::btlink;
using namespace std::chrono_literals;
using testing::ElementsAre;

/// Twelve modules of each family, which all follow one script.
class ScriptedRadio : public btlink::Radio {
 public:
  int Count() override { return 1; }
  std::vector<btlink::BthDeviceEntry> Inquire(const std::stop_token&) override {
    std::vector<btlink::BthDeviceEntry> devices;
    for (btlink::DeviceAddress address = 1; address <= 24; ++address)
      devices.push_back({address, address % 2 ? 0x882000u : 0x884000u});
    return devices;
  }
  void Pair(btlink::DeviceAddress, const QString&, const std::stop_token&) override {}
  void Unpair(btlink::DeviceAddress) override {}
  platform::FileDescriptor Connect(btlink::DeviceAddress, const std::stop_token&) override {
    int ends[2];
    ::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends);
    peer_ = {};
    stream_ = {};
    const std::scoped_lock lock(mutex_);
    socket.emplace(platform::FileDescriptor(ends[0]));
    socket->Send(left_over, {});
    peer_ = std::jthread([this](const std::stop_token& stop) { script.Serve(*socket, 512, stop); });
    stream_ = std::jthread([this](const std::stop_token& stop) {
      const QByteArray samples = With(QByteArray(512, 1), {{508, 0}});
      while (streams && platform::SleepUnlessStopped(1ms, stop)) socket->Send(samples, stop);
    });
    return platform::FileDescriptor(ends[1]);
  }
  /// The slot connects anew.
  void BreakLink() {
    const std::scoped_lock lock(mutex_);
    socket->Shutdown();
  }

  Script script;
  QByteArray left_over;               ///< Of the connection before, with which a new one begins.
  std::atomic<bool> streams = false;  ///< Though nobody has started it.
  std::optional<platform::StreamSocket> socket;

 private:
  std::mutex mutex_;
  std::jthread peer_;
  std::jthread stream_;
};

/// Of a module with eight inputs and a DAC.
QByteArray AnswerOverTheAir(const QByteArray& request) {
  if (WordAt(request, 0) == 0xFFFE) return {};
  const QByteArray answer =
      With(request, {{0, 0}, {8, Words(1, 1)}, {12, Words(0, 8)}, {16, 1}, {300, 77}, {504, 0x20001}});
  return WordAt(request, 4) == 0xFFFF ? answer + Zeros(512) : answer;
}

class BluetoothSlot : public testing::Test {
 protected:
  void Open(int type, const Script::Answer& answer = AnswerOverTheAir) {
    script_.SetAnswer(answer);
    library_.emplace(type, radio_, clock_);
    ASSERT_EQ(library_->SetMode(0, qxadc::kBthSearch, {}), 0u);
    slot_ = library_->MakeSlot(0, kNever, kNever, [] {});
    ASSERT_EQ(slot_->Open(), 0u);
  }

  void SendFrame(std::uint32_t number, char fill = 1) {
    radio_.socket->Send(With(QByteArray(512, fill), {{504, number}, {508, 0}}), {});
  }
  bool ReachesPosition(int words) {
    return WaitFor([&] { return slot_->Block().adc_position == words; });
  }

  HurriedClock clock_;
  ScriptedRadio radio_;
  Script& script_ = radio_.script;
  std::optional<btlink::Library> library_;
  std::shared_ptr<btlink::BluetoothSlot> slot_;
  Info caller_{};
  Info for_dac_ = ForDac();
};

TEST_F(BluetoothSlot, TomuIsIdentifiedAndGetsItsSettings) {
  Open(10);
  EXPECT_EQ(library_->EntryOf(19), 9);
  EXPECT_EQ(library_->EntryOf(21), std::nullopt) << "a search keeps ten";
  const QByteArray first = With(Zeros(512), {{0, 18},
                                             {20, 2},
                                             {24, 1},
                                             {36, Words(1, 1)},
                                             {168, Words(1, 1)},
                                             {180, Words(1, 1)},
                                             {184, 1},
                                             {188, Words(19'200, 9'600)},
                                             {192, Words(252, 252)},
                                             {196, 0x80000}});
  EXPECT_THAT(script_.Take(), ElementsAre(Zeros(512), With(first, kStopOfBoth), first));
  caller_ = slot_->Block();
  caller_.gain_code[1] = 3;
  ASSERT_EQ(slot_->PutInfo({}, caller_), 0u);
  EXPECT_THAT(script_.Take(), ElementsAre(With(first, {{44, Words(3, 3)}})));

  script_.SetAnswer([](const QByteArray& request) {
    return With(AnswerOverTheAir(request), {{192, Words(0, 300)}, {268, 0x4241}});
  });
  ASSERT_EQ(slot_->GetInfo({}, caller_), 0u);
  EXPECT_THAT((std::vector<int>{caller_.adc_block_words, caller_.dac_block_words, caller_.gain_code[1]}),
              ElementsAre(1, 252, 3));
  EXPECT_STREQ(caller_.name, "AB");
}

TEST_F(BluetoothSlot, SamplesThatLookLikeAnAnswerStaySamplesAndAZeroFrameBeginsANewRun) {
  Open(10);
  ASSERT_EQ(slot_->Start({}, caller_), 0u);
  EXPECT_EQ(slot_->Start({}, caller_), 257u);
  for (std::uint32_t number = 1; number <= 16; ++number) SendFrame(number);
  const int changes = slot_->Block().change_counter;
  SendFrame(131'072);
  SendFrame(131'073, 0);
  ASSERT_TRUE(ReachesPosition(17 * 252));
  EXPECT_EQ(+slot_->Block().flag, 131'073);
  EXPECT_EQ(slot_->Block().change_counter, changes + 1);

  SendFrame(0);  // Neither samples nor the end: all is dropped until that comes.
  SendFrame(131'074);
  SendFrame(0, 0);
  SendFrame(1);
  ASSERT_TRUE(WaitFor([this] { return slot_->Block().flag == 1; }));
  EXPECT_EQ(slot_->Block().adc_position, 18 * 252);
  EXPECT_EQ(slot_->Block().change_counter, changes + 2);
}

TEST_F(BluetoothSlot, FramesThatTheRunBeforeHasLeftArePassedOver) {
  Open(10);
  ASSERT_EQ(slot_->Start({}, caller_), 0u);
  for (const std::uint32_t number : {1, 2}) SendFrame(number);
  ASSERT_TRUE(ReachesPosition(2 * 252));
  ASSERT_EQ(slot_->Stop({}, caller_) | slot_->Start({}, caller_), 0u);
  for (const std::uint32_t number : {3, 4, 5, 1}) SendFrame(number);
  ASSERT_TRUE(WaitFor([this] { return slot_->Block().flag == 1; }));
  EXPECT_EQ(slot_->Block().adc_position, 252);
}

TEST_F(BluetoothSlot, EachStartOfTheDacSends20FramesUntilTheAdcStarts) {
  Open(10);
  script_.Take();
  RingOf(*slot_, qxadc::Side::kDac, 253)[252] = 1234;
  ASSERT_EQ(slot_->Start({}, for_dac_), 0u);
  const std::vector<QByteArray> frames = script_.Take(21);
  EXPECT_EQ(frames[2], With(Zeros(512), {{0, 0xFFFE}, {4, 2}, {8, 1234}}));
  clock_.SleepFor(1s);
  EXPECT_EQ(frames.size() + script_.Count(), 21u);
  ASSERT_EQ(slot_->Stop({}, for_dac_) | slot_->Start({}, for_dac_), 0u);
  EXPECT_EQ(WordAt(script_.Take(22)[2], 4), 1);
  ASSERT_EQ(slot_->Start({}, caller_), 0u);
  EXPECT_EQ(WordAt(script_.Take(30)[29], 4), 49);
  ASSERT_EQ(slot_->Stop({}, caller_), 0u);
  EXPECT_TRUE(script_.TakeActions().endsWith("0 0"));
  EXPECT_EQ(slot_->Block().dac_running + slot_->Block().dac_position, 0);
}

TEST_F(BluetoothSlot, ASlowDacKeepsTheAdcsPaceThoughFramesComeTwice) {
  Open(10);
  caller_ = slot_->Block();
  caller_.dac_rate_hz = 1000;
  ASSERT_EQ(slot_->PutInfo({}, caller_), 0u);
  ASSERT_EQ(slot_->Start({}, for_dac_) | slot_->Start({}, caller_), 0u);
  clock_.SleepFor(2s);
  script_.Take();
  constexpr int kFrames = 500;
  for (int number = 1; number <= kFrames; ++number) {
    for (int time = 0; time < 2; ++time) SendFrame(number);
  }
  const Info block = slot_->Block();
  const double sampled_s = kFrames * block.adc_block_words / (block.adc_rate_hz * block.adc_channel_count);
  const double due = sampled_s * block.dac_rate_hz / block.dac_block_words;
  EXPECT_TRUE(WaitFor([&] { return slot_->Block().flag == kFrames && script_.Count() > due - 1; }));
  std::this_thread::sleep_for(200ms);
  EXPECT_LT(script_.Count(), due + 2);
}

TEST_F(BluetoothSlot, TomusWatchdogRebuildsASilentLinkWithItsStreamsButNotTheOldDrive) {
  Open(10);
  ASSERT_EQ(slot_->Start({}, for_dac_) | slot_->Start({}, caller_), 0u);
  const std::span ring = RingOf(*slot_, qxadc::Side::kDac, 0x800000);
  ring.front() = ring.back() = 1234;
  std::atomic<int> queries = 0;
  std::atomic<int> starts = 0;
  script_.SetAnswer([&](const QByteArray& request) {
    starts += WordAt(request, 0) == 18 && WordAt(request, 4) == 1 && WordAt(request, 6) == 1;
    return WordAt(request, 0) == 0 && ++queries == 1 ? QByteArray() : AnswerOverTheAir(request);
  });
  slot_->SetExclusive(true);
  for (int period = 0; period < 3; ++period) {
    clock_.Advance(5 * kNever);
    clock_.SleepFor(500ms);
  }
  EXPECT_EQ(queries, 0);
  slot_->SetExclusive(false);
  clock_.Advance(5 * kNever);
  ASSERT_TRUE(WaitFor([&] { return starts > 0 && slot_->GetReady() == qxadc::kLinkReady; }));
  EXPECT_EQ(slot_->Block().adc_running + slot_->Block().dac_running, 2);
  EXPECT_EQ(ring.front() | ring.back(), 0);
  slot_->Close();
  script_.SetAnswer(Silence);
}

TEST_F(BluetoothSlot, WhatWasStoppedDuringAnOutageStaysSoAndAnOldAnswerIdentifiesNobody) {
  Open(10);
  ASSERT_EQ(slot_->Start({}, for_dac_) | slot_->Start({}, caller_), 0u);
  script_.SetAnswer(Silence);
  radio_.left_over = With(AnswerOverTheAir(Zeros(512)), {{300, 99}});
  radio_.BreakLink();
  ASSERT_TRUE(WaitFor([this] { return slot_->GetReady() != qxadc::kLinkReady; }));
  EXPECT_EQ(slot_->Stop({}, for_dac_), 2048u);
  EXPECT_EQ(slot_->Stop({}, caller_), 2048u);
  script_.Take();
  script_.SetAnswer(AnswerOverTheAir);
  ASSERT_TRUE(WaitFor([this] { return slot_->GetReady() == qxadc::kLinkReady; }));
  EXPECT_EQ(slot_->Block().adc_running, 0);
  for (const QByteArray& request : script_.Take()) EXPECT_NE(WordAt(request, 4), 1);
  EXPECT_EQ(slot_->GetTraits().serial, 77);
}

TEST_F(BluetoothSlot, AModuleThatStillStreamsWhenItIsFoundIsStoppedAndIdentified) {
  radio_.streams = true;
  Open(10, [this](const QByteArray& request) {
    if (WordAt(request, 4) == 0xFFFF) radio_.streams = false;
    return AnswerOverTheAir(request);
  });
  EXPECT_FALSE(radio_.streams);
  EXPECT_EQ(slot_->GetTraits().serial, 77);
}

TEST_F(BluetoothSlot, ARecorderIsNotStoppedByAnOpenAndAClose) {
  Open(10, [](const QByteArray& request) { return AnswerOverTheAir(With(request, {{304, 6}})); });
  slot_->Close();
  EXPECT_EQ(script_.TakeActions(), "0 0, 0 0");
}

TEST_F(BluetoothSlot, AReplyToARawCommandWaitsForItsCallerWhateverOthersAskMeanwhile) {
  Open(10);
  std::vector<std::uint8_t> bytes(512, 5);
  EXPECT_EQ(slot_->SendCommand({}, caller_, bytes) | slot_->GetDigInput({}, caller_) |
                slot_->ReceiveCommand({}, caller_, bytes),
            0u);
  EXPECT_EQ(bytes[4], 5);
  script_.SetAnswer([](const QByteArray&) { return QByteArray(); });
  bytes[4] = 6;
  EXPECT_EQ(slot_->SendCommand(1s, caller_, bytes), 0x80203u);
  radio_.socket->Send(AnswerOverTheAir(With(Zeros(512), {{4, 6}})), {});
  script_.SetAnswer(AnswerOverTheAir);
  EXPECT_TRUE(WaitFor([this] { return slot_->GetDigInput({}, caller_) == 0; }));
  EXPECT_EQ(slot_->ReceiveCommand({}, caller_, bytes), 0u);
  EXPECT_EQ(bytes[4], 6) << "also when it was late";
}

TEST_F(BluetoothSlot, OscExchangesRawFramesUnderExclusiveAccessAndReconnectsWithoutItsStream) {
  Open(13);
  EXPECT_EQ(script_.Take().back(), With(Zeros(512), {{0, 18},
                                                     {20, 3},
                                                     {24, 1},
                                                     {36, Words(2, 1)},
                                                     {180, Words(1, 1)},
                                                     {188, Words(100, 100)},
                                                     {192, Words(252, 252)},
                                                     {196, 0x80000}}));
  std::vector<std::uint8_t> bytes(1024, 5);
  const std::span one = std::span(bytes).first(512);
  ASSERT_EQ(slot_->SendCommand({}, caller_, one) | slot_->ReceiveCommand({}, caller_, one), 0u);
  EXPECT_THAT(one.first(5), ElementsAre(0, 0, 0, 0, 5));

  slot_->SetExclusive(true);
  script_.SetAnswer([](const QByteArray&) { return QByteArray(512, 7) + QByteArray(512, 8); });
  ASSERT_EQ(slot_->SendCommand({}, caller_, one) | slot_->ReceiveCommand({}, caller_, bytes), 0u);
  EXPECT_THAT((std::vector{bytes[0], bytes[512]}), ElementsAre(7, 8));
  EXPECT_EQ(slot_->ReceiveCommand(1s, caller_, bytes), 0x80203u);
  slot_->SetExclusive(false);

  script_.SetAnswer(AnswerOverTheAir);
  ASSERT_EQ(slot_->Start({}, caller_), 0u);
  script_.SetAnswer(Silence);
  EXPECT_EQ(slot_->SendCommand(1s, caller_, one), 0x80205u);
  script_.Take(4);
  script_.SetAnswer(AnswerOverTheAir);
  radio_.BreakLink();
  script_.Take(2);
  ASSERT_TRUE(WaitFor([this] { return slot_->GetReady() == qxadc::kLinkReady; }));
  EXPECT_EQ(slot_->Block().adc_running, 0);
}

/// Random bytes, with many zeros and small numbers among them.
QByteArray NoiseBytes(std::mt19937& random, int size) {
  QByteArray bytes = Zeros(size);
  const unsigned one_in = 1 + random() % 4;
  for (char& byte : bytes) byte = random() % one_in == 0 ? static_cast<char>(random() >> random() % 32) : 0;
  return bytes;
}

/// Does all that the host would, whatever fails, and sees the rings' positions stay inside them.
void UseWhateverComes(const std::shared_ptr<drivers::link::Slot>& slot) {
  drivers::DriverModule module(std::make_shared<drivers::link::SlotDriver>(slot));
  for (int round = 0; round < 4; ++round) {
    Info wanted = module.GetData();
    wanted.adc_channel_mask = wanted.dac_channel_mask = 1;
    module.PutInfo(wanted);
    module.Start(qxadc::Side::kDac);
    module.Start(qxadc::Side::kAdc);
    for (int query = 0; query < 20; ++query) {
      module.GetInfo();
      const Info block = module.GetData();
      ASSERT_TRUE(block.adc_position >= 0 && block.adc_position < block.adc_ring_words);
      ASSERT_TRUE(block.dac_position >= 0 && block.dac_position < block.dac_ring_words);
    }
    module.Stop(qxadc::Side::kAdc);
  }
  slot->Close();
}

TEST_F(BluetoothSlot, BearsWithNoise) {
  std::mt19937 random(1);
  script_.SetAnswer([&](const QByteArray& request) {
    const QByteArray frames = NoiseBytes(random, 1024) + Zeros(512);
    return WordAt(request, 0) == 0xFFFE ? frames : frames + With(NoiseBytes(random, 512), {{0, 0}, {504, 0x20001}});
  });
  for (const int type : {10, 13, 10, 13}) {
    btlink::Library library(type, radio_, clock_);
    const auto slot = library.MakeSlot(0, kNever, 2s, [] {});
    ASSERT_EQ(slot->Open(), 0u);
    UseWhateverComes(slot);
  }
  script_.SetAnswer(Silence);
}

TEST(EthernetNoise, IsBorneWith) {
  HurriedClock clock;
  drivers::ethlink::Library library(clock);
  for (const int identity : {19, 0, 2, 4}) {
    std::vector<std::jthread> peers;
    for (const int offset : identity == 19 ? std::vector{0, 1, 2} : std::vector{0, 512, 1536}) {
      platform::TcpListener listener(kModulePort + offset, 1, *platform::ResolveHost(OwnAddress()));
      peers.emplace_back([=, listener = std::move(listener)](const std::stop_token& stop) {
        std::mt19937 random(identity + offset);
        Script script;
        script.SetAnswer([&](const QByteArray&) { return With(NoiseBytes(random, 1024), {{0, 0}, {304, identity}}); });
        for (bool is_first = true; platform::WaitForEvents(listener.Descriptor(), POLLIN, platform::kNoDeadline, stop);
             is_first = false) {
          const platform::TcpSocket socket = *listener.Accept();
          const int length = static_cast<int>(random() % 2049);
          socket.Send(With(NoiseBytes(random, 4 + length), {{0, is_first ? random() | 0x1000 : length}}), stop);
          if (offset == 0) script.Serve(socket, 1024, stop);
          while (offset != 0 && socket.Send(NoiseBytes(random, 3001), stop) &&
                 platform::SleepUnlessStopped(1ms, stop)) {
          }
        }
      });
    }
    const auto slot =
        library.MakeSlot(identity == 19 ? 19 : 14, {OwnAddress().toStdString(), kModulePort}, kNever, 2s, [] {});
    ASSERT_EQ(slot->Open(), 0u);
    UseWhateverComes(slot);
  }
}

}  // namespace
}  // namespace qelora::test
