// The Ethernet library, byte by byte.

#include <sys/socket.h>

#include <future>
#include <numeric>

#include "drivers/ethlink/library.h"
#include "drivers/ethlink/tika.h"
#include "links/scripted_module.h"
#include "qxadc/card_records.h"

namespace qelora::test {
namespace {

namespace ethlink = drivers::ethlink;
using namespace std::chrono_literals;
using testing::ElementsAre;

class EthernetSlot : public testing::Test {
 protected:
  /// A module of four inputs and a DAC, that repeats what it is sent and ends a stream with the zero frame.
  drivers::StatusWord Open(int identity, int serial = 77) {
    const int type = identity == 19 ? 19 : 14;
    slot_.reset();
    peers_.clear();
    usual_answer_ = [=, this](const QByteArray& request) {
      if (has_adc_link_ && WordAt(request, 0) == 18 && WordAt(request, 4) == 0xFFFF) adc_->Send(Zeros(1024), {});
      const bool is_ready = blank_replies_ == 0 || blank_replies_-- == 0;
      return With(request, {{8, Words(1, 1)},
                            {12, Words(device_code_, 4)},
                            {16, 1},
                            {300, is_ready ? serial : 0},
                            {304, is_ready ? identity : 0}});
    };
    script_.SetAnswer(usual_answer_);
    Listen(0, [this](platform::TcpSocket socket, const std::stop_token& stop) {
      command_link_ = socket.Descriptor();
      socket.Send(Zeros(4), stop);
      script_.Serve(socket, 1024, stop);
      while (is_crowded_ && platform::SleepUnlessStopped(1ms, stop)) {
      }
    });
    Listen(type == 19 ? 1 : 512, [this](platform::TcpSocket socket, const auto&) {
      adc_.emplace(std::move(socket)).Send(Zeros(4), {});
      has_adc_link_ = true;
    });
    Listen(type == 19 ? 2 : 1536, [this](platform::TcpSocket socket, const auto&) {
      dac_link_ = dac_.emplace(std::move(socket)).Descriptor();
      if (greets_on_dac_port_) dac_->Send(Zeros(4), {});
      ++dac_links_;
    });
    slot_ = library_.MakeSlot(type, {OwnAddress().toStdString(), kModulePort}, kNever, kNever, [] {});
    return slot_->Open();
  }

  void OpenQuietly(int identity, int serial = 77) {
    ASSERT_EQ(Open(identity, serial), 0u);
    script_.Take();
  }

  /// Cuts the command connection. From the next one on the module's answers have this serial number and identity word.
  void ComeBackAs(int serial, int identity) {
    script_.SetAnswer([=, this](const QByteArray& request) {
      return With(usual_answer_(request), {{300, serial}, {304, identity}});
    });
    ::shutdown(command_link_, SHUT_RDWR);
    script_.Take(1);
  }

  void SendFrames(std::initializer_list<std::uint32_t> numbers, std::int64_t flag_after) {
    for (const std::uint32_t number : numbers)
      adc_->Send(With(QByteArray(1024, '\1'), {{1016, number}, {1020, 0}}), {});
    ASSERT_TRUE(WaitFor([&] { return slot_->Block().flag == flag_after; }));
  }

  ethlink::Tika& Tika() { return dynamic_cast<ethlink::Tika&>(*slot_); }

  HurriedClock clock_;
  ethlink::Library library_{clock_};
  Script script_;
  Script::Answer usual_answer_;
  std::uint16_t device_code_ = 0;
  std::atomic<int> blank_replies_ = 0;  ///< So many more, as of a module that is starting up.
  std::atomic<int> command_link_ = -1;
  std::atomic<int> dac_link_ = -1;
  std::atomic<bool> is_crowded_ = false;  ///< The command port takes no further connection.
  std::atomic<bool> greets_on_dac_port_ = true;
  std::atomic<int> dac_links_ = 0;
  std::atomic<bool> has_adc_link_ = false;
  std::optional<platform::TcpSocket> adc_;
  std::optional<platform::TcpSocket> dac_;
  std::vector<std::jthread> peers_;
  std::shared_ptr<ethlink::EthernetSlot> slot_;
  Info caller_{};
  Info for_dac_ = ForDac();

 private:
  template <typename Serve>
  void Listen(int offset, Serve serve) {
    platform::TcpListener listener(kModulePort + offset, 1, *platform::ResolveHost(OwnAddress()));
    peers_.emplace_back([=, listener = std::move(listener)](const std::stop_token& stop) {
      while (platform::WaitForEvents(listener.Descriptor(), POLLIN, platform::kNoDeadline, stop))
        serve(*listener.Accept(), stop);
    });
  }
};

TEST_F(EthernetSlot, TikaIsIdentifiedAndGetsItsSettings) {
  ASSERT_EQ(Open(19), 0u);
  const QByteArray first = With(Zeros(1024), {{0, 18},
                                              {20, 0xF},
                                              {24, 1},
                                              {36, Words(4, 1)},
                                              {184, Words(0, 1)},
                                              {188, Words(0, 1)},
                                              {192, Words(480, 500)},
                                              {196, 16'000}});
  EXPECT_THAT(script_.Take(), ElementsAre(With(Zeros(1024), {{184, 0x10}}), With(first, kStopOfBoth), first));

  caller_ = slot_->Block();
  EXPECT_STREQ(caller_.driver_version, "Driver LAN version 4.0.11 Jan 18 2013");
  EXPECT_EQ(+caller_.adc_resolution_v, 5.122274160385132e-10);
  EXPECT_NEAR(caller_.current_counter / 1e7, 11'644'473'600.0 + 1'709'640'000, 3'600);
  caller_.adc_channel_mask = 0x10;
  EXPECT_EQ(slot_->PutInfo({}, caller_), 3u);
  caller_.adc_channel_mask = caller_.dac_channel_mask = 2;
  EXPECT_EQ(slot_->PutInfo({}, caller_), 4u);
  caller_.dac_channel_mask = caller_.dac_external_start = 1;
  caller_.gain_code[1] = 3;
  caller_.adc_block_words = 481;
  caller_.dac_buffer_words = 5;
  caller_.start_time = 0x0000'0007'0000'0006;
  EXPECT_EQ(slot_->PutInfo({}, caller_), 0u);
  EXPECT_EQ(caller_.adc_block_words, 481);
  EXPECT_THAT(
      script_.Take(),
      ElementsAre(
          With(first,
               {{20, 2}, {36, Words(1, 1)}, {40, Words(0, 3)}, {72, 6}, {76, 7}, {184, Words(0x22, 1)}, {196, 128}})));
}

TEST_F(EthernetSlot, AReplyThatSuppliesMoreSensorsThanThereAreInputsSpoilsNoSettings) {
  OpenQuietly(19);
  script_.SetAnswer([this](const QByteArray& request) { return With(usual_answer_(request), {{28, 0xFF}}); });
  ASSERT_EQ(slot_->GetInfo({}, caller_), 0u);
  EXPECT_EQ(+caller_.icp_mask, 0xFu);
  EXPECT_EQ(slot_->PutInfo({}, caller_), 0u) << "they are its own";
}

TEST_F(EthernetSlot, ARecorderIsLeftToRecordOnItsOwnButNotToStreamForSomebodyGone) {
  device_code_ = qxadc::kHasRecorder;
  for (const int identity : {19, 3}) {
    ASSERT_EQ(Open(identity), 0u);
    slot_->Close();
    EXPECT_EQ(script_.TakeActions(), "0 0, 0 0");
    OpenQuietly(identity);
    adc_->Send(QByteArray(1024, '\1'), {});
    ASSERT_TRUE(WaitFor([this] { return script_.Count() == 2; }));
    EXPECT_EQ(script_.TakeActions(), "-1 -1, 0 0");
  }
}

TEST_F(EthernetSlot, AnOpenFailsWhenAStreamLinkDoesNotComeUp) {
  greets_on_dac_port_ = false;
  auto open = std::async(std::launch::async, [this] { return Open(19); });
  EXPECT_TRUE(WaitFor([&] {
    if (has_adc_link_) clock_.Advance(kNever);
    return open.wait_for(0s) == std::future_status::ready;
  }));
  EXPECT_EQ(open.get(), 1041u);
}

TEST_F(EthernetSlot, AModuleThatTakesAConnectionAndSaysNothingIsTriedAgain) {
  OpenQuietly(19);
  slot_->SetExclusive(true);  // The watchdog keeps out of it.
  const auto becomes_ready = [&] {
    return WaitFor([&] {
      clock_.Advance(kNever);
      return slot_->GetReady() == qxadc::kLinkReady;
    });
  };
  greets_on_dac_port_ = false;
  ::shutdown(dac_link_, SHUT_RDWR);
  ASSERT_TRUE(WaitFor([&] { return dac_links_ == 2; }));
  EXPECT_EQ(slot_->GetReady(), qxadc::kLinkDacLost);
  greets_on_dac_port_ = true;
  EXPECT_TRUE(becomes_ready());

  script_.SetAnswer(Silence);
  ::shutdown(command_link_, SHUT_RDWR);
  script_.Take(1);
  EXPECT_EQ(slot_->GetReady(), qxadc::kLinkCommandLost);
  script_.SetAnswer(usual_answer_);
  EXPECT_TRUE(becomes_ready());
}

TEST_F(EthernetSlot, AModuleThatIsStartingUpIsAskedUntilItTellsOfItself) {
  for (const int identity : {19, 3}) {
    blank_replies_ = 3;
    ASSERT_EQ(Open(identity), 0u);
    EXPECT_EQ(slot_->GetTraits().serial, 77);
    EXPECT_EQ(slot_->Block().device_kind, identity);
  }
}

TEST_F(EthernetSlot, AModuleThatComesBackWithoutAnIdentityIsAskedAgain) {
  const struct { int own, serial, identity; } cases[] = {{19, 0, 0}, {19, 0, 256}, {3, 0, 0}, {3, 0, 3}, {3, 77, 0}};
  for (const auto& [own, serial, identity] : cases) {
    OpenQuietly(own);
    ComeBackAs(serial, identity);
    EXPECT_EQ(slot_->GetReady(), qxadc::kLinkCommandLost);
    script_.SetAnswer(usual_answer_);
    EXPECT_TRUE(WaitFor([this] { return slot_->GetReady() == qxadc::kLinkReady; })) << own << " as " << identity;
  }
}

TEST_F(EthernetSlot, AReplyInBetweenMakesNoOtherModuleOfTheKnownOne) {
  const struct { int first, told, state; } cases[] = {{3, 0, qxadc::kLinkReady}, {0, 3, 14}, {0, 0, qxadc::kLinkReady}};
  for (const auto& [first, told, state] : cases) {
    OpenQuietly(first, first == 0 ? 0 : 77);
    script_.SetAnswer([=, this](const QByteArray& request) {
      return With(usual_answer_(request), {{300, told == 0 ? 0 : 77}, {304, told}});
    });
    EXPECT_EQ(slot_->GetInfo({}, caller_), 0u);
    if (first != 0) script_.SetAnswer(usual_answer_);
    script_.Take();
    ::shutdown(command_link_, SHUT_RDWR);
    script_.Take(1);
    EXPECT_TRUE(WaitFor([&] { return slot_->GetReady() == state; })) << first << " and " << told;
  }
}

TEST_F(EthernetSlot, AnotherModuleAtTheAddressEndsTheLink) {
  const struct { int first, serial, identity, type; } cases[] = {{19, 78, 19, 19}, {3, 78, 3, 14}, {3, 77, 2, 14}};
  for (const auto& other : cases) {
    OpenQuietly(other.first);
    ComeBackAs(other.serial, other.identity);
    EXPECT_TRUE(WaitFor([&] { return slot_->GetReady() == other.type; }));
    EXPECT_EQ(script_.Count(), 0u) << "it gets none of the first one's settings";
  }
}

TEST_F(EthernetSlot, StopDspForgetsTheRunWithoutAWordToTheModule) {
  OpenQuietly(19);
  ASSERT_EQ(slot_->Start({}, caller_), 0u);
  script_.Take();
  EXPECT_EQ(slot_->StopDSP(), 0u);
  EXPECT_EQ(slot_->Block().adc_running, 0);
  EXPECT_EQ(script_.Count(), 0u);
}

TEST_F(EthernetSlot, EachFamilyStartsAndStopsInItsOwnOrder) {
  const struct {
    int identity, serial;
    const char* actions;
  } cases[] = {{19, 77, "0 1, 1 1, 0 0, 0 -1, 0 0, -1 -1, 0 0, 1 0"},
               {3, 4, "0 1, 1 1, 2 0, 0 -1, -1 -1, 0 0, 0 0, 1 0"},
               {2, 3, "0 1, 1 1, 0 -1, -1 -1, 1 0"}};
  for (const auto& [identity, serial, actions] : cases) {
    OpenQuietly(identity, serial);
    const std::jthread takes_dac_frames([this](const std::stop_token& stop) {
      while (!ReadExactly(*dac_, 1024, stop).isEmpty() && platform::SleepUnlessStopped(1ms, stop))
        dac_->Send("a", stop);
    });
    caller_ = slot_->Block();
    EXPECT_EQ(slot_->Start({}, for_dac_) | slot_->Start({}, caller_) | slot_->PutInfo({}, caller_) |
                  slot_->Stop({}, for_dac_),
              0u);
    if (identity != 19) {
      EXPECT_EQ(slot_->Start({}, caller_), 257u);
    }
    std::jthread streams;
    // An early module is told only when 128 more frames have come.
    if (serial < 4)
      streams = std::jthread([this](const std::stop_token& stop) {
        while (platform::SleepUnlessStopped(1ms, stop)) adc_->Send(QByteArray(1024, '\1'), stop);
      });
    EXPECT_EQ(slot_->Stop({}, caller_) | slot_->Start({}, caller_), 0u);
    EXPECT_EQ(script_.TakeActions(), actions);
  }
}

TEST_F(EthernetSlot, GapsAreJudgedByTheFrameNumbers) {
  OpenQuietly(19);
  caller_ = slot_->Block();
  caller_.adc_block_words = 504;
  ASSERT_EQ(slot_->PutInfo({}, caller_), 0u);
  caller_.adc_ring_words = 64'511;
  EXPECT_EQ(slot_->BufferSize(caller_), 3u);
  caller_.adc_ring_words = 64'512;
  ASSERT_EQ(slot_->BufferSize(caller_) | slot_->Start({}, caller_), 0u);
  const auto position = [this] { return slot_->Block().adc_position; };
  SendFrames({0, 0, 1, 50}, 50);
  EXPECT_EQ(position(), 50 * 504) << "frames numbered 0 leave nothing, and lost ones their places";
  for (std::uint32_t number = 51; number <= 64; ++number) SendFrames({number}, number);
  SendFrames({265}, 265);
  EXPECT_EQ(position(), (65 * 504 + 36'288) % 64'512);
  const int before = position();
  SendFrames({265, 100, 101}, 101);
  EXPECT_EQ(position(), before + 504) << "a frame that comes again is dropped, and a new count holds from its second";

  // A caller's stale block moves no stream, and its sizes reach no buffer.
  caller_.adc_transfer_blocks = caller_.dac_transfer_blocks = caller_.adc_block_words = caller_.dac_block_words =
      0xFFFF;
  ASSERT_EQ(slot_->PutData(caller_), 0u);
  const Info block = slot_->Block();
  EXPECT_THAT((std::vector<std::int64_t>{block.adc_running, block.adc_position, block.adc_ring_words,
                                         block.adc_transfer_words, block.dac_transfer_words}),
              ElementsAre(1, before + 504, 64'512, 64 * 504, 2 * 512));
}

TEST_F(EthernetSlot, FramesThatTheRunBeforeHasLeftArePassedOver) {
  OpenQuietly(19);
  ASSERT_EQ(slot_->Start({}, caller_), 0u);
  SendFrames({1, 2}, 2);
  ASSERT_EQ(slot_->Stop({}, caller_) | slot_->Start({}, caller_), 0u);
  SendFrames({3, 4, 5, 1}, 1);
  EXPECT_EQ(slot_->Block().adc_position, slot_->Block().adc_block_words);
}

TEST_F(EthernetSlot, ALostStreamEndsItsRunAlsoWhereTheCommandLinkIsThere) {
  OpenQuietly(19);
  ASSERT_EQ(slot_->Start({}, caller_), 0u);
  adc_.reset();
  EXPECT_TRUE(WaitFor([this] { return slot_->Block().adc_running == 0; }));
  EXPECT_EQ(slot_->GetInfo({}, caller_), 0u);
}

TEST_F(EthernetSlot, TezoTellsOfItsFirstFrameWithTheSecond) {
  OpenQuietly(4);
  ASSERT_EQ(slot_->Start({}, caller_), 0u);
  SendFrames({0}, 0);
  ASSERT_TRUE(WaitFor([this] { return RingOf(*slot_, qxadc::Side::kAdc, 1)[0] != 0; }));
  EXPECT_EQ(slot_->Block().adc_position, 0);
  SendFrames({1}, 2);
  EXPECT_EQ(slot_->Block().adc_position, 1008);
  EXPECT_THAT(RingOf(*slot_, qxadc::Side::kAdc, 1008), testing::Each(0x101));
}

TEST_F(EthernetSlot, EachDacFrameWaitsForTheAcknowledgementOfTheLast) {
  OpenQuietly(19);
  const std::span ring = RingOf(*slot_, qxadc::Side::kDac, 2100);
  std::iota(ring.begin(), ring.end(), 0);
  for_dac_.dac_ring_words = 2100;
  ASSERT_EQ(slot_->BufferSize(for_dac_) | slot_->Start({}, for_dac_), 0u);
  for (int frame = 0; frame < 5; ++frame) {
    const QByteArray bytes = ReadExactly(*dac_, 1024);
    EXPECT_THAT((std::vector{WordAt(bytes, 0), WordAt(bytes, 998), WordAt(bytes, 1000)}),
                ElementsAre(frame * 500, (frame * 500 + 499) % 2100, 0));
    clock_.SleepFor(200ms);
    EXPECT_FALSE(dac_->HasInput());
    dac_->Send("a", {});
  }
}

TEST_F(EthernetSlot, AnAcknowledgementThatNeverComesCostsTheDacOnlyItsConnection) {
  OpenQuietly(19);
  ASSERT_EQ(slot_->Start({}, for_dac_), 0u);
  ASSERT_FALSE(ReadExactly(*dac_, 1024).isEmpty());
  auto stop = std::async(std::launch::async, [this] { return slot_->Stop({}, for_dac_); });
  EXPECT_TRUE(WaitFor([&] {
    clock_.Advance(kNever / 100);  // The answers to the stop itself come in time.
    return stop.wait_for(0s) == std::future_status::ready;
  }));
  EXPECT_EQ(stop.get(), 0u);
  ASSERT_TRUE(WaitFor([this] { return dac_links_ == 2 && slot_->GetReady() == qxadc::kLinkReady; }));
  ASSERT_EQ(slot_->Start({}, for_dac_), 0u);
  EXPECT_FALSE(ReadExactly(*dac_, 1024).isEmpty());
}

TEST_F(EthernetSlot, TikaHasElevenShortCommands) {
  OpenQuietly(19);
  script_.SetAnswer([](const QByteArray&) { return With(Zeros(1024), {{4, 600}, {8, 0x04030201}}); });
  ethlink::Tika& tika = Tika();
  std::uint8_t bytes[600] = {9, 8, 7};
  const auto with_words = [this](std::array<std::uint16_t, 4> words) -> Info& {
    std::ranges::copy(words, caller_.sync_words);
    return caller_;
  };
  const struct {
    std::function<drivers::StatusWord()> call;
    std::vector<std::uint32_t> request;
    std::uint32_t count;
  } cases[] = {
      {[&] {
         return tika.ConfigSynhrQuartz({}, with_words({1, 1}));
       },
       {771},
       700},
      {[&] {
         return tika.ConfigSynhrQuartz({}, with_words({2, 5, 6}));
       },
       {770, 4, Words(5, 6)},
       700},
      {[&] {
         return tika.ConfigSynhrQuartz({}, with_words({2, 5, 0}));
       },
       {},
       700},
      {[&] { return tika.ConfigSynhrQuartz({}, with_words({3})); }, {0}, 700},
      {[&] { return tika.GetSynhrTimeQuartz({}, caller_); }, {769}, 700},
      {[&] {
         return tika.ConfigUART({}, with_words({1, 0x52, 9600, 1}));
       },
       {774, 0, Words(2, 9600), Words(1, 1), Words(0, 1)},
       700},
      {[&] { return tika.ConfigUART({}, with_words({0})); }, {}, 700},
      {[&] { return tika.WriteUART({}, caller_, bytes); }, {772, 504, 0x070809}, 600},
      {[&] { return tika.ReadUART({}, caller_, std::span(bytes).first(2)); }, {773, 2}, 2},
      {[&] { return tika.ReadFromUART({}, caller_, std::span(bytes).subspan(4)); }, {776, 504}, 504},
      {[&] { return tika.SwitchUART({}, caller_, 3, 4); }, {775, 0, Words(3, 4)}, 600},
      {[&] { return tika.AsynchrGate({}, caller_, 5); }, {777, 0, 5}, 600},
      {[&] { return tika.SetAutologMode({}, caller_); }, {520, 504}, 600},
      {[&] { return tika.ResetAM({}, caller_); }, {664, 504}, 600},
      {[&] { return tika.ReadUT({}, caller_); }, {768, 504}, 504},
  };
  for (const auto& [call, request, count] : cases) {
    SCOPED_TRACE(testing::PrintToString(request));
    caller_.user_data_size = 700;
    EXPECT_EQ(call(), 0u);
    EXPECT_EQ(caller_.user_data_size, count);
    const QByteArray frame = platform::BytesOf(request).toByteArray().leftJustified(1024, '\0');
    EXPECT_EQ(script_.Take(), std::vector(request.empty() ? 0 : 1, frame));
  }
  EXPECT_THAT(std::span(bytes).first(6), ElementsAre(1, 2, 7, 0, 1, 2));
  EXPECT_EQ(caller_.selector, 0x0403) << "the user's table lies over the block";
}

TEST_F(EthernetSlot, HandsOutTheModulesOwnWordsAndRawFrames) {
  OpenQuietly(19);
  script_.SetAnswer([](const QByteArray& request) {
    return With(request, {{176, 11}, {180, 12}, {200, 13}, {204, 1}, {304, 19}, {480, 14}, {484, 0}});
  });
  ASSERT_EQ(slot_->Flag({}, caller_), 0u);
  EXPECT_EQ(+caller_.flag, 0x1'0000'000D);
  std::memcpy(reinterpret_cast<char*>(&caller_) + 1040, "\x00\x0A\x1E\x1F", 4);
  ASSERT_EQ(slot_->GetData(caller_), 0u);
  EXPECT_THAT((std::vector<std::int64_t>{caller_.first_device_word, caller_.second_device_word, caller_.user_data_size,
                                         caller_.current_counter}),
              ElementsAre(11, 12, 77, 14));

  std::vector<std::uint8_t> bytes(1535, 5);
  bytes[512] = 6;
  EXPECT_EQ(slot_->SendCommand({}, caller_, std::span(bytes).first(511)), 5u);
  ASSERT_EQ(slot_->SendCommand({}, caller_, bytes), 0u);
  EXPECT_EQ(caller_.user_data_size, 1024u);
  std::ranges::fill(bytes, 0);
  ASSERT_EQ(slot_->ReceiveCommand({}, caller_, std::span(bytes).first(512)), 0u);
  EXPECT_EQ(bytes[0], 5);
  ASSERT_EQ(slot_->ReceiveCommand({}, caller_, std::span(bytes).first(512)), 0u);
  EXPECT_EQ(bytes[0], 6);
  EXPECT_EQ(slot_->ReceiveCommand(1s, caller_, bytes), 0x80203u);

  script_.Take();
  script_.SetAnswer([](const QByteArray& request) { return With(request, {{304, 18}}); });
  EXPECT_EQ(slot_->GetInfo({}, caller_), 0x80205u);
  EXPECT_EQ(script_.Count(), 4u);
}

TEST_F(EthernetSlot, AnAnswerThatComesLateIsAChangeOnlyIfAStartHasFailedMeanwhile) {
  OpenQuietly(19);
  for (const bool starts : {false, true}) {
    std::promise<void> delay;
    script_.SetAnswer([end = delay.get_future().share()](const QByteArray& request) {
      end.wait();
      return request;
    });
    EXPECT_EQ(slot_->GetDigInput(1s, caller_), 0x80203u);
    if (starts) {
      EXPECT_EQ(slot_->Start(1s, caller_), 0x80204u);
    }
    const int counter = slot_->Block().change_counter;
    if (starts) {
      EXPECT_NE(slot_->Stop(1s, caller_), 0u);
      EXPECT_EQ(slot_->Block().change_counter, counter) << "it may be told every second";
    }
    delay.set_value();
    script_.SetAnswer(usual_answer_);
    EXPECT_TRUE(WaitFor([&] { return slot_->GetDigInput({}, caller_) == 0; }));
    EXPECT_EQ(slot_->Block().change_counter, counter + starts);
  }
}

TEST_F(EthernetSlot, ALateReplyToARawCommandIsNotTakenForThatToTheNext) {
  OpenQuietly(19);
  std::array<std::uint8_t, 512> bytes{88, 2};
  const auto ask = [&](char number, const QByteArray& replies_to) {
    script_.SetAnswer([=](const QByteArray& request) {
      QByteArray replies;
      for (const char which : replies_to) replies += With(request, {{8, which}});
      return replies;
    });
    bytes[8] = number;
    EXPECT_EQ(slot_->SendCommand({}, caller_, bytes), 0u);
    // A busy computer may take long to answer, and the clock runs fast.
    return slot_->ReceiveCommand(replies_to.isEmpty() ? 1s : 60s, caller_, bytes) == 0 ? bytes[8] : 0;
  };
  EXPECT_EQ(ask(1, ""), 0);
  EXPECT_EQ(ask(2, "\1\2"), 2);
  EXPECT_EQ(ask(3, ""), 0);
  EXPECT_EQ(ask(4, "\4"), 0) << "it could be that to the third";
  EXPECT_EQ(ask(5, "\5"), 5) << "which will never come";
}

TEST_F(EthernetSlot, AnAnswerThatIsLeftOutConfirmsNoStopAndEndsWithTheConnection) {
  OpenQuietly(19);
  script_.SetAnswer(Silence);
  EXPECT_EQ(slot_->GetDigInput(1s, caller_), 0x80203u);
  script_.SetAnswer(usual_answer_);
  EXPECT_EQ(slot_->Stop({}, for_dac_), 0x80205u);
  EXPECT_EQ(script_.TakeActions(), "0 0, 0 -1") << "it is sent all the same";
  EXPECT_TRUE(WaitFor([this] { return slot_->GetDigInput({}, caller_) == 0; }));
}

TEST_F(EthernetSlot, ASlowModuleKeepsItsLinkWhenAnAnswerIsGivenUpBeforeItsTime) {
  OpenQuietly(19);
  std::atomic<int> requests = 0;
  script_.SetAnswer([&](const QByteArray& request) {
    ++requests;
    clock_.SleepFor(950ms);
    return usual_answer_(request);
  });
  auto asked = std::async(std::launch::async, [this] { return slot_->GetDigInput({}, caller_); });
  ASSERT_TRUE(WaitFor([&] { return requests == 1; }));
  clock_.SleepFor(500ms);
  slot_->GiveUpAnswer();
  EXPECT_NE(asked.get(), 0u);
  EXPECT_EQ(slot_->Stop({}, for_dac_), 0u);
  EXPECT_EQ(slot_->GetDigInput({}, caller_), 0u);
  EXPECT_EQ(requests, 4) << "a new connection begins with others";
}

TEST_F(EthernetSlot, AStopDuringAFileLeavesAUsableLinkThoughTheModuleTakesNoNewConnectionForLong) {
  OpenQuietly(19);
  ASSERT_EQ(slot_->Start({}, caller_), 0u);
  script_.SetAnswer([](const QByteArray& request) {
    return WordAt(request, 0) == 272 ? request + With(Zeros(1024), {{0, 273}, {4, 504}}) : QByteArray();
  });
  std::array<std::uint8_t, 512> read_file{272 % 256, 272 / 256};
  ASSERT_EQ(slot_->SendCommand({}, caller_, read_file) | slot_->ReceiveCommand({}, caller_, read_file), 0u);
  is_crowded_ = true;
  std::vector<platform::TcpSocket> crowd;
  while (auto socket = platform::TcpSocket::Connect(*platform::ResolveHost(OwnAddress()), kModulePort,
                                                    platform::DeadlineIn(100ms), {})) {
    crowd.push_back(std::move(*socket));
  }
  auto stop = std::async(std::launch::async, [this] { return slot_->Stop({}, caller_); });
  clock_.SleepFor(5s);
  script_.Take();
  script_.SetAnswer(usual_answer_);
  crowd.clear();
  is_crowded_ = false;
  EXPECT_NE(stop.get(), 0u);
  ASSERT_TRUE(WaitFor([this] { return slot_->GetReady() == qxadc::kLinkReady; }));
  EXPECT_EQ(slot_->GetInfo({}, caller_), 0u);
  EXPECT_EQ(script_.TakeActions(), "0 0, -1 -1, 0 0, 0 0");
}

TEST_F(EthernetSlot, ACloseStopsTheModuleAlsoDuringTheWatchdogsQuestion) {
  OpenQuietly(19);
  ASSERT_EQ(slot_->Start({}, caller_), 0u);
  script_.Take();
  script_.SetAnswer(Silence);
  ASSERT_TRUE(WaitFor([this] {
    clock_.Advance(kNever / 100);
    return script_.Count() == 1;
  }));
  slot_->Close();
  EXPECT_EQ(script_.TakeActions(), "0 0, -1 -1");
}

TEST_F(EthernetSlot, ASilentModuleIsDroppedByTheWatchdogButNotUnderExclusiveAccess) {
  OpenQuietly(19);
  script_.SetAnswer(Silence);
  slot_->SetExclusive(true);
  for (int period = 0; period < 4; ++period) {
    clock_.Advance(5 * kNever);
    clock_.SleepFor(500ms);
  }
  EXPECT_EQ(slot_->GetReady(), qxadc::kLinkReady);
  EXPECT_EQ(script_.Count(), 0u);

  EXPECT_EQ(slot_->Start(1s, caller_), 0x80205u);
  EXPECT_EQ(slot_->Block().adc_running, 1);
  EXPECT_EQ(slot_->GetDigInput(kNever, caller_), 0x80202u) << "what is still owed is waited for only briefly";
  slot_->SetExclusive(false);
  EXPECT_TRUE(WaitFor([this] {
    clock_.Advance(kNever);
    return slot_->GetReady() == qxadc::kLinkCommandLost;
  }));
  EXPECT_EQ(slot_->GetInfo({}, caller_), 2048u);
}

}  // namespace
}  // namespace qelora::test
