#include "drivers/usb/families/tika.h"
#include "drivers/usb/families/tomu.h"
#include "drivers/usb/families/tuvi.h"
#include "drivers/usb/tests/scripted_device.h"

namespace qelora::drivers::usb {
namespace {

using qxadc::Side;
using testing::ElementsAre;

/// A module whose calibration memory holds these bytes from offset 8 on.
std::function<void(ScriptedDevice&)> Remembering(std::uint64_t count, const Fields& contents) {
  return [=](ScriptedDevice& device) {
    device.answer = [=, other = device.answer](const Block& command) {
      return At(command, 0) == 19 ? With(contents + Fields{{0, 2, 19}, {4, 4, count}}) : other(command);
    };
  };
}

TEST(PutInfo, HoldsSizesAndRefusesMasksAsEachFamilyDoes) {
  const struct {
    int type;
    Fields wanted;
    StatusWord status;
    Fields block;
    int kind = 7;
  } cases[] = {
      {16,
       {{1124, 2, 253}, {1132, 2, 0}, {1126, 2, 3}, {1316, 4, 1}},
       0,
       {{756, 4, 252}, {1126, 2, 2}, {1316, 4, 128}}},
      {17, {{12, 4, 4}}, 0x30000, {{12, 4, 3}}},
      {17, {{16, 4, 4}}, 0x30000, {{16, 4, 0}}},
      {17, {{1060, 4, 2}}, 0x40000, {{1060, 4, 1}}},
      {17, {{720, 1, 0}, {752, 4, 10}, {1132, 2, 200}}, 0, {{720, 1, 1}, {1132, 2, 128}}},
      {17, {{720, 1, 0}, {752, 4, 3}}, 0, {{720, 1, 0}}},
      {17, {{720, 1, 2}}, 0, {{720, 1, 3}}},
      {18, {{1134, 2, 5}, {1316, 4, 1 << 30}}, 0, {{1134, 2, 2}, {1316, 4, 0x40000}}},
      {10, {{1124, 2, 3}, {1132, 2, 65}}, 0, {{756, 4, 192}}},
      {10, {{1124, 2, 3}}, 0, {{1124, 2, 252}}, 4},
      {14, {{720, 1, 0}, {1124, 2, 3}, {1316, 4, 1}}, 0, {{720, 1, 2}, {1124, 2, 252}, {1316, 4, 0x400}}},
      {14, {{720, 1, 3}, {1316, 4, 1}}, 0, {{720, 1, 0}, {1316, 4, 0x40000}}, 2},
  };
  for (const auto& [type, wanted, status, block, kind] : cases) {
    SCOPED_TRACE(testing::Message() << type << " at " << wanted[0].offset);
    Bench bench(type, Identity(2, 1, kind));
    qxadc::DeviceInfoBlock caller = With(wanted, bench.block);
    EXPECT_EQ(bench.driver->PutInfo(caller), status);
    ExpectFields(bench.driver->GetData(), block + Fields{{884, 2, bench.block.change_counter + (status == 0) + 0u}});
  }
}

TEST(PutInfo, TezoSendsNothingUnderAnOldStreamAndOltraComesBackFromAHighMode) {
  for (const auto& [count_word, story] : {std::pair{2, ""}, {3, "2,0"}}) {
    Bench tezo(14, Identity(8, 1, 3, count_word));
    tezo.driver->Start(Side::kAdc);
    tezo.device->Story();
    const int counter = tezo.driver->GetData().change_counter;
    tezo.block.change_counter = 0xFFFF;
    EXPECT_EQ(tezo.driver->PutInfo(tezo.block), 0u);
    EXPECT_EQ(tezo.device->Story(), story);
    EXPECT_EQ(tezo.driver->GetData().change_counter, counter);
  }
  Bench oltra(10, Identity(16, 2));
  for (const std::uint64_t mode : {70, 10}) {
    oltra.block = With({{720, 1, mode}, {752, 4, 999}, {12, 4, 1}}, oltra.block);
    oltra.driver->PutInfo(oltra.block);
  }
  ExpectFields(oltra.Last(), {{186, 2, 10}, {188, 2, 240}, {20, 4, 0xFFFF}, {36, 2, 16}});
}

TEST(Commands, BlocksOfACardFileComeInOrderAndASpoiltOneIsNotPassedOver) {
  Bench bench(14, Identity(8, 1));
  const auto queue_blocks = [&](std::uint64_t count) {
    for (std::uint64_t number = 0; number < count; ++number) {
      std::ranges::copy(With({{0, 2, 273}, {4, 4, 504}, {8, 4, number}}), std::back_inserter(bench.device->replies));
    }
  };
  qxadc::CardCommand reply;
  queue_blocks(301);
  bench.device->replies.resize(300 * 512 + 100);
  for (std::uint64_t number = 0; number < 300; ++number) {
    ASSERT_EQ(bench.driver->ReceiveCommand(reply), 0u);
    ASSERT_EQ(At(reply, 8, 4), number);
  }
  queue_blocks(5);
  EXPECT_NE(bench.driver->ReceiveCommand(reply), 0u);

  // What was read ahead of an abandoned file is no answer to the next command.
  ASSERT_EQ(bench.driver->ReceiveCommand(reply), 0u);
  bench.Reply({{0, 2, 264}});
  ASSERT_EQ(bench.driver->SendCommand({qxadc::CommandCode::kGetClock}), 0u);
  ASSERT_EQ(bench.driver->ReceiveCommand(reply), 0u);
  EXPECT_EQ(At(reply, 0), 264u);
}

TEST(Commands, ACallersReplyThatComesBesideOneOfOursIsKeptForIt) {
  constexpr std::uint64_t kRefusal = 0xFFFF;
  for (const std::uint64_t code : {std::uint64_t{264}, kRefusal}) {
    for (const bool is_behind_ours : {false, true}) {
      SCOPED_TRACE(testing::Message() << code << (is_behind_ours ? " behind our command" : " before it"));
      Bench<> bench(17, Identity(4, 1));
      bench.device->is_silent = true;
      ASSERT_EQ(bench.driver->SendCommand(qxadc::MakeGetClockCommand()), 0u);
      bench.device->is_silent = false;
      const Block reply = With({{0, 2, code}, {8, 2, 5}});
      if (!is_behind_ours) bench.device->late_replies.assign(reply.begin(), reply.end());
      bench.device->answer = [&, is_due = is_behind_ours](const Block& command) mutable {
        if (std::exchange(is_due, false)) std::ranges::copy(reply, std::back_inserter(bench.device->replies));
        return command;
      };
      std::uint32_t word = 0;
      EXPECT_EQ(bench.driver->GetDigInput(word), 0u);
      qxadc::CardCommand received;
      ASSERT_EQ(bench.driver->ReceiveCommand(received, std::chrono::milliseconds(10)), 0u);
      EXPECT_EQ(received.payload[0], 5);
      bench.Reply({{0, 2, kRefusal}});
      EXPECT_EQ(bench.driver->GetDigInput(word), 0x50000u) << "this one is ours";
    }
  }
}

TEST(Commands, OfNervaCountAsAChangeUnlessTheyReadTheClockOrMoveFiles) {
  Bench nerva(12, Identity(1, 0));
  for (const auto& [code, changes] : {std::pair{264, 0}, {261, 0}, {272, 0}, {279, 0}, {304, 1}, {312, 1}}) {
    const int before = nerva.driver->GetData().change_counter;
    ASSERT_EQ(nerva.driver->SendCommand({static_cast<qxadc::CommandCode>(code)}), 0u);
    EXPECT_EQ(nerva.driver->GetData().change_counter - before, changes) << code;
  }
}

TEST(Commands, OfThePortTheRecordAndTheServices) {
  Bench bench(16, Identity(16, 2));
  Driver& driver = *bench.driver;
  bench.Reply({{4, 4, 500},
               {8, 8, 0x0104010301020101},
               {16, 4, 0x00AB1234},
               {50, 4, 0x56789ABC},
               {216, 4, 5},
               {220, 4, 6},
               {316, 4, 7}});
  std::uint32_t word = 0;
  driver.GetDigInput(word);
  ExpectCommand(bench.Last(), {{0, 2, 1}});
  driver.SetDigOutput(0xF0);
  ExpectCommand(bench.Last(), {{0, 2, 2}, {220, 4, 0xF0}});
  driver.SetDigOutEnable(0x0F);
  ExpectCommand(bench.Last(), {{0, 2, 3}, {220, 4, 6}, {316, 4, 0x0F}});
  ExpectFields(driver.GetData(), {{1100, 4, 5}, {1104, 4, 6}, {1120, 4, 7}});

  qxadc::DeviceInfoBlock caller{};
  EXPECT_EQ(driver.ReadRecord(caller), 0u);
  ExpectCommand(bench.Last(), {{0, 2, 21}, {4, 4, 44}});
  ExpectFields(caller, {{980, 4, 0x04030201}, {904, 2, 0x1234}, {984, 2, 0xAB}, {1000, 4, 0x56789ABC}});
  driver.WriteRecord(caller);
  ExpectCommand(bench.Last(),
                {{0, 2, 22}, {4, 4, 44}, {8, 8, 0x0004000300020001}, {16, 4, 0x00AB1234}, {50, 4, 0x56789ABC}});
  driver.Ping(caller);
  ExpectCommand(bench.Last(), {{0, 2, 769}});
  ExpectFields(caller, {{28, 8, 0x0104010301020101}, {36, 4, 0x00AB1234}});
  driver.Control(With({{904, 4, 0x00010001}}, caller));
  ExpectCommand(bench.Last(), {{0, 2, 771}});
  driver.Control(With({{904, 6, 0x000600050002}}, caller));
  ExpectCommand(bench.Last(), {{0, 2, 770}, {4, 4, 4}, {8, 4, 0x00060005}});
  driver.Setup(With({{904, 8, 0x0001C20000520001}}, caller));
  ExpectCommand(bench.Last(), {{0, 2, 774}, {8, 2, 2}, {10, 4, 115'200}, {14, 2, 1}, {18, 2, 1}});

  std::vector<std::uint8_t> room(1000);
  std::span<std::uint8_t> bytes = std::span(room).first(3);
  driver.ReadBytes(bytes);
  ExpectCommand(bench.Last(), {{0, 2, 773}, {4, 4, 3}});
  EXPECT_THAT(std::vector(&room[0], &room[4]), ElementsAre(1, 1, 2, 0));
  driver.WriteBytes(room, word);
  ExpectCommand(bench.Last(), {{0, 2, 772}, {4, 4, 504}, {8, 3, 0x020101}});
  EXPECT_EQ(word, 500u);
  bench.Reply({{2, 2, 1}});
  EXPECT_EQ(driver.ReadRecord(caller), 0x50000u);

  Bench tezo(14, Identity(8, 1, 1));
  tezo.driver->ReadRecord(caller);
  EXPECT_EQ(At(tezo.Last(), 4), 38u);
  EXPECT_EQ(At(caller, 998), 0x0202u);
  EXPECT_EQ(tezo.driver->Ping(caller), status::kNoSuchOperation);
  EXPECT_EQ(Bench(9, Identity(2, 1)).driver->GetDigInput(word), status::kNoSuchOperation);
}

TEST(Commands, OfOltraAndRinnaAlone) {
  Bench<Tomu> oltra(10, Identity(16, 2));
  oltra.Reply({{2, 2, 5}, {4, 4, 9}, {502, 2, 44}});
  oltra.driver->ExchangeWords(With({{1140, 2, 33}}, oltra.block));
  ExpectCommand(oltra.Last(), {{0, 2, 4}, {488, 2, 33}});
  EXPECT_EQ(At(oltra.driver->GetData(), 1154), 44u);
  std::vector<std::uint8_t> room(1000, 7);
  std::uint32_t count = 0;
  EXPECT_EQ(oltra.driver->SendBytes(room, count), 0x100005u);
  ExpectFields(oltra.Last(), {{0, 2, 5}, {4, 4, 504}, {511, 1, 7}});
  EXPECT_EQ(count, 9u);

  Bench<Tika> rinna(18, Identity(8, 1, 19) + Fields{{268, 6, 0x343137766C55}});
  EXPECT_EQ(rinna.driver->GetTraits().type, 19);
  EXPECT_EQ(rinna.block.digital_lines, 14);
  rinna.Reply({{4, 4, 600}, {8, 4, 0x04030201}});
  rinna.driver->WriteWords(std::vector<std::uint16_t>(300, 0x1234), count);
  ExpectFields(rinna.Last(), {{0, 2, 775}, {4, 4, 252}, {510, 2, 0x1234}});
  rinna.driver->WriteOtherWords(std::vector<std::uint16_t>{5}, count);
  ExpectCommand(rinna.Last(), {{0, 2, 777}, {4, 4, 1}, {8, 2, 5}});
  std::span<std::uint8_t> bytes = std::span(room).first(2);
  rinna.driver->ReadPayload(bytes);
  ExpectCommand(rinna.Last(), {{0, 2, 776}, {4, 4, 2}});
  EXPECT_THAT(std::vector(&room[0], &room[3]), ElementsAre(1, 2, 7));
  rinna.driver->SetAutologMode(count = 70'000);
  ExpectCommand(rinna.Last(), {{0, 2, 520}, {4, 4, 70'000}});
  rinna.driver->ResetRecorder(count);
  ExpectCommand(rinna.Last(), {{0, 2, 664}, {4, 4, 600}});
  rinna.block.user_data_size = 2000;
  rinna.driver->ReadUserTable(rinna.block);
  ExpectCommand(rinna.Last(), {{0, 2, 768}, {4, 4, 1176}});
  ExpectFields(rinna.block, {{0, 4, 0x04030201}, {896, 4, 504}});
  rinna.driver->ReadCalibration(std::span(room).first<256>());
  ExpectCommand(rinna.Last(), {{0, 2, 19}, {4, 4, 256}});
  rinna.driver->SetCalibration(std::span(room).first<256>());
  ExpectCommand(rinna.Last(), {{0, 2, 20}, {4, 4, 256}, {8, 4, 0x04030201}});
  rinna.driver->RawWrite(With<qxadc::CardCommand>({{0, 2, 20}}));
  EXPECT_EQ(rinna.driver->GetData().change_counter, rinna.block.change_counter + 2);
}

TEST(Calibration, WordsAreJudgedByTheCommonOneAndTravelInPairsOnASmallTezo) {
  const Fields reply = {
      {320, 4, BitsOf(3e-4f)}, {336, 4, BitsOf(3.1e-4f)}, {340, 4, BitsOf(3.2e-4f)}, {348, 4, BitsOf(-1)}};
  Bench pavla(16, Identity(4, 1) + reply);
  EXPECT_THAT(std::span(pavla.block.adc_channel_resolution_v, 5), ElementsAre(3.1e-4f, 3.2e-4f, 3e-4f, 3e-4f, 0));

  Bench tezo(14, Identity(2, 1));
  tezo.Reply(reply);
  EXPECT_EQ(tezo.driver->ReadCalibration(tezo.block), 0u);
  ExpectCommand(tezo.Last(), {{0, 2, 19}});
  EXPECT_THAT(std::span(tezo.block.adc_channel_resolution_v, 3), ElementsAre(3.2e-4f, 3e-4f, 0));
  tezo.block = With({{1172, 4, 11}, {1176, 4, 12}, {1180, 4, 13}, {1300, 4, 14}}, tezo.block);
  tezo.driver->SetCalibration(tezo.block);
  tezo.driver->WriteCalibration();
  ExpectCommand(tezo.Last(), {{0, 2, 20}, {336, 4, 11}, {340, 4, 11}, {344, 4, 12}, {348, 4, 12}, {464, 4, 14}});
  tezo.Fail();
  EXPECT_EQ(tezo.driver->ReadCalibration(tezo.block), 0x460000u);
}

TEST(Calibration, ThatIsErasedLeavesEachChannelTheUsualResolutionOrItsOwn) {
  constexpr std::uint64_t kErased = 0xFFFFFFFF;
  constexpr std::uint64_t kPartlyErased = 0xFFFFFF00;
  const Bench pavla(16, Identity(2, 2) + Fields{{320, 4, kErased},
                                                {336, 4, kErased},
                                                {340, 4, BitsOf(3.1e-4f)},
                                                {328, 4, kPartlyErased},
                                                {464, 4, kErased},
                                                {468, 4, BitsOf(3.2e-4f)}});
  EXPECT_THAT(std::span(pavla.block.adc_channel_resolution_v, 2), ElementsAre(0.00029583740234375f, 3.1e-4f));
  EXPECT_THAT(std::span(pavla.block.dac_output_resolution_v, 2), ElementsAre(0.000308990478515625f, 3.2e-4f));

  constexpr int kMossa = 19;
  const Bench mossa(18, Identity(1, 1, kMossa) + Fields{{320, 4, kErased}, {336, 4, kErased}});
  EXPECT_EQ(+mossa.block.adc_resolution_v, 5.122274160385132e-10) << "as on the Ethernet";
  EXPECT_EQ(+mossa.block.adc_channel_resolution_v[0], 5.122274160385132e-10f);
}

TEST(Calibration, TylesTableGivesUnitsGainsAndOffsetsByRange) {
  const Fields table = {{8, 4, BitsOf(3.1e-4f)},
                        {20, 4, BitsOf(3.2e-4f)},
                        {24, 4, BitsOf(9.5f)},
                        {12, 4, BitsOf(-10)},
                        {48, 4, 42},
                        {60, 4, BitsOf(0.125f)},
                        {72, 4, 43}};
  Bench bench(15, Identity(2, 1, 3, 2) + Fields{{320, 4, BitsOf(3e-4f)}}, true, Remembering(72, table));
  ExpectCommand(bench.Last(), {{0, 2, 19}, {2, 2, 1}, {4, 4, 72}});
  bench.block.gain_code[0] = bench.block.gain_code[1] = bench.block.attenuator_code[0] = 1;
  bench.block.gain[0] = bench.block.gain[1] = 10;
  bench.driver->PutInfo(bench.block);
  const qxadc::DeviceInfoBlock block = bench.driver->GetData();
  EXPECT_THAT(std::span(block.adc_channel_resolution_v, 2), ElementsAre(3.1e-4f, 3.2e-4f));
  EXPECT_THAT((std::array{block.gain[0], block.gain[1], block.attenuation[0]}), ElementsAre(10, 9.5, 0.125));
  ExpectFields(block, {{1340, 4, 42}, {1464, 4, 43}});

  qxadc::DeviceInfoBlock caller = With({{12, 4, 1}, {30, 2, 5}, {1172, 4, BitsOf(99)}, {1336, 4, 44}}, block);
  EXPECT_EQ(bench.driver->SetCalibration(caller), 0u);
  EXPECT_EQ(caller.gain_code[1], 2);
  const Fields edited = table + Fields{{0, 2, 20}, {4, 4, 72}, {28, 4, BitsOf(99)}, {52, 4, 44}};
  ExpectCommand(bench.Last(), edited + Fields{{2, 2, 1}});
  bench.driver->WriteCalibration();
  ExpectCommand(bench.Last(), edited + Fields{{2, 2, 2}});
}

TEST(Calibration, ThatCouldNotBeReadIsNeverWrittenOver) {
  for (const auto& [type, count] : {std::pair{15, 72u}, {12, 44u}}) {
    const Fields own = {{8, 4, 0x39A00001}, {28, 4, 0x39A00002}};
    Bench bench(type, Identity(2, 1), true, [&, count = count](ScriptedDevice& device) {
      Remembering(count, own)(device);
      device.fails = [](const Block& command) { return At(command, 0) == 19; };
    });
    EXPECT_EQ(bench.driver->SetCalibration(bench.block), 0x460000u);
    EXPECT_EQ(bench.driver->WriteCalibration(), 0x460000u);
    EXPECT_EQ(bench.device->Story(), "");
    bench.Fail(false);
    EXPECT_EQ(bench.driver->WriteCalibration(), 0u);
    EXPECT_EQ(bench.device->Story(), "#19 #20");
    ExpectCommand(bench.Last(), own + Fields{{0, 2, 20}, {2, 2, 2}, {4, 4, count}});
  }
}

TEST(Calibration, ThatGotNoAnswerAtTheStartUpIsReadBeforeAMeasurement) {
  for (const auto& [type, count, offset] : {std::tuple{15, 72u, 12}, {12, 44u, 32}}) {
    Bench bench(type, Identity(2, 1), true, [&, count = count, offset = offset](ScriptedDevice& device) {
      Remembering(count, {{8, 4, BitsOf(3.1e-4f)}, {28, 4, BitsOf(3.1e-4f)}, {offset, 4, BitsOf(9.5f)}})(device);
      device.fails = [](const Block& command) { return At(command, 0) == 19; };
    });
    bench.Fail(false);
    bench.block.gain_code[0] = 1;
    bench.block.gain[0] = 10;
    ASSERT_EQ(bench.driver->PutInfo(bench.block), 0u);
    ASSERT_EQ(bench.driver->Start(Side::kAdc), 0u);
    EXPECT_EQ(+bench.driver->GetData().gain[0], 9.5) << type;
    bench.Fail();
    bench.driver->ReadCalibration(bench.block);
    EXPECT_EQ(+bench.driver->GetData().gain[0], 9.5) << type;
  }
}

TEST(Calibration, NervaHasOneWordOrARecord) {
  Bench<Tuvi> old(12, Identity(1, 0, 3, 1));
  qxadc::DeviceInfoBlock caller = With({{12, 4, 32}, {1172, 4, 0x39A00001}}, old.block);
  EXPECT_EQ(old.driver->SetCalibration(caller), 0x30000u);
  EXPECT_EQ(old.driver->GetCalibration(caller), 0x30000u);
  caller.adc_channel_mask = 0;
  EXPECT_EQ(old.driver->SetCalibration(caller), 0u);
  EXPECT_EQ(old.driver->WriteCalibration(), 0u);
  ExpectFields(old.Last(), {{0, 2, 0}, {336, 4, 0x39A00001}});
  old.Reply({{20, 4, 1}, {40, 2, 7}});
  old.driver->GetInfo(caller);
  EXPECT_EQ(+caller.gain[0], 1000);
  old.driver->SendCommand({});
  EXPECT_EQ(old.driver->GetData().change_counter, caller.change_counter + 1);

  Bench<Tuvi> late(12, Identity(1, 0) + Fields{{40, 2, 7}}, true,
                   Remembering(44, {{28, 4, BitsOf(3e-4f)}, {36, 4, BitsOf(99.5f)}, {48, 4, 42}}));
  ExpectFields(late.block, {{28, 2, 2}, {1336, 4, 42}});
  EXPECT_EQ(+late.block.gain[0], 99.5);
  caller = With({{12, 4, 0}, {28, 2, 1}, {1172, 4, BitsOf(9.5f)}, {1336, 4, 41}}, late.block);
  late.driver->SetCalibration(caller);
  ExpectFields(late.Last(), {{0, 2, 20}, {2, 2, 1}, {32, 4, BitsOf(9.5f)}, {36, 4, BitsOf(99.5f)}, {44, 4, 41}});
  caller.gain_code[0] = 3;
  late.driver->GetCalibration(caller);
  ExpectFields(caller, {{28, 2, 2}, {1172, 4, BitsOf(99.5f)}, {1336, 4, 42}});
}

}  // namespace
}  // namespace qelora::drivers::usb
