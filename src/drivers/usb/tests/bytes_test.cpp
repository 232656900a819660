// Each family's bytes on the wire, written out by hand.

#include "drivers/common/driver_module.h"
#include "drivers/usb/tests/scripted_device.h"

namespace qelora::drivers::usb {
namespace {

using qxadc::Side;

TEST(Families, StartUpWithTheirOwnNamesRatesAndSizes) {
  const struct {
    int type;
    Fields identity;
    const char* name;
    double adc_hz, dac_hz, adc_v;
    int inputs, bits, ring_words, adc_transfer_words, dac_transfer_words, dac_buffer_words;
  } cases[] = {
      {16, Identity(40, 2), "Pavla", 500, 200e3, 0.00029583740234375, 16, 32, 0x100000, 160, 10000, 40000},
      {17, Identity(8, 4), "Quenta", 50e3, 50e3, 4.610046744346619e-9, 4, 32, 0x300000, 7680, 7680, 30720},
      {10, Identity(16, 2, 3), "Oltra", 25e3, 100e3, 1.25 / 32768, 16, 16, 0x100000, 0xFC0, 0x1000, 0},
      {10, Identity(16, 2, 5) + Fields{{320, 4, BitsOf(0.25f)}}, "Oltra", 25e3, 100e3, 0.25, 16, 16, 0x100000, 0xFC0,
       0x1000, 0},
      {9, Identity(4, 1), "Kalda-2a", 25e3, 200e3, 0.525 / 32768, 2, 20, 0x100000, 0x3F00, 0x4000, 0},
      {9, Identity(2, 1, 2), "Lirra-2a", 250e3, 500e3, 11.2 / 32768, 2, 16, 0x100000, 0x3F00, 0x4000, 0},
      {12, Identity(1, 0) + Fields{{186, 2, 36}}, "Nerva", 10e3, 0, 9.694 / 32768, 1, 16, 0x100000, 504, 0, 0},
      {12, Identity(1, 0) + Fields{{186, 2, 99}}, "Nerva", 50e3, 0, 9.694 / 32768, 1, 16, 0x100000, 504, 0, 0},
      {12, Identity(1, 0, 2) + Fields{{186, 2, 3}}, "Nerva", 250e3, 0, 9.694 / 32768, 1, 16, 0x100000, 504, 0, 0},
      {14, Identity(3, 1, 1) + Fields{{12, 2, 0}}, "Kalda-4m", 25e3, 200e3, 0.00029583740234375, 3, 16, 0x100000, 2016,
       0x4000, 0x4000},
      {14, Identity(6, 1, 2), "Lirra-8", 250e3, 500e3, 0.00029583740234375, 6, 16, 0x100000, 2016, 0x4000, 0x40000},
      {15, Identity(2, 1) + Fields{{186, 2, 1}}, "Kalda-2a", 50e3, 200e3, 0.00029583740234375, 2, 16, 0x400000, 5000,
       10000, 40000},
      {15, Identity(2, 1) + Fields{{268, 2, 'A'}}, "A", 250e3, 500e3, 0.00029583740234375, 2, 16, 0x400000, 25000,
       25000, 100000},
      {18, Identity(32, 2) + Fields{{268, 1, 'A'}, {283, 1, 'A'}}, "Rinna", 2500, 10e3, 0.00029583740234375, 32, 32,
       0x100000, 160, 500, 20000},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << c.type << " " << c.name);
    const Bench bench(c.type, c.identity);
    const qxadc::DeviceInfoBlock& block = bench.block;
    EXPECT_STREQ(block.name, c.name);
    EXPECT_THAT(block.driver_version, testing::EndsWith(" version 4.0.11 Mar  7 2013"));
    EXPECT_EQ(+block.adc_resolution_v, c.adc_v);
    EXPECT_THAT((std::vector<std::uint64_t>{At(block, 832), At(block, 796), At(block, 776, 4), At(block, 756, 4),
                                            At(block, 1044, 4), At(block, 1316, 4)}),
                testing::ElementsAre(c.inputs, c.bits, c.ring_words, c.adc_transfer_words, c.dac_transfer_words,
                                     c.dac_buffer_words));
    EXPECT_EQ(bench.driver->GetTraits().serial, 77);
    // The driver states the rates, and QxADC derives them from the codes.
    for (const qxadc::DeviceInfoBlock& view : {block, DriverModule(bench.driver).GetData()}) {
      EXPECT_EQ(+view.adc_rate_hz, c.adc_hz);
      EXPECT_EQ(+view.dac_rate_hz, c.dac_hz);
    }
  }
}

TEST(Families, SendTheirSettingsCommand) {
  const Fields caller = {{16, 4, 1},     {20, 4, 1},        {28, 2, 1},
                         {30, 2, 2},     {58, 2, 5},        {60, 2, 6},
                         {352, 2, 3},    {354, 2, 4},       {672, 2, 2},
                         {674, 2, 0x22}, {712, 2, 1},       {724, 2, 1},
                         {720, 1, 4},    {752, 4, 7},       {1096, 4, 9},
                         {1068, 4, 0},   {1104, 4, 0x55},   {1116, 4, 1},
                         {1120, 4, 15},  {1316, 4, 0x1234}, {1480, 8, 0x1122334455667788}};
  const Fields all = {{0, 2, 18}, {12, 2, 6}, {188, 2, 7}, {220, 4, 0x55}};
  const Fields dac = {{24, 4, 1}, {168, 2, 2}, {190, 2, 9}};
  const Fields two_inputs = {{20, 4, 3}, {28, 4, 1}, {32, 4, 1}, {40, 2, 1}, {42, 2, 2}, {104, 2, 3}, {106, 2, 4}};
  const Fields counts = {{36, 2, 2}, {38, 2, 1}};
  const Fields flags_at_184 = {{72, 8, 0x1122334455667788}, {184, 2, 0x39}, {196, 4, 0x1234}, {316, 4, 15}};
  const Fields flags_at_176 = {{176, 2, 0x39},   {186, 2, 4},          {192, 2, 2016}, {194, 2, 0x4000},
                               {196, 4, 0x1234}, {284, 4, 0x55667788}, {316, 4, 15}};
  const Fields words = {{176, 2, 1}, {180, 2, 1}, {182, 2, 1}};
  const struct {
    int type;
    Fields identity;
    std::uint32_t mask;
    Fields command;
  } cases[] = {
      {16, Identity(16, 2), 0x10003,
       dac + two_inputs + counts + flags_at_184 +
           Fields{{70, 2, 5}, {170, 2, 0x22}, {186, 2, 4}, {192, 2, 160}, {194, 2, 250}, {312, 4, 1}}},
      {17, Identity(4, 4), 3,
       dac + two_inputs + counts + flags_at_184 + Fields{{170, 2, 0x22}, {186, 2, 4}, {192, 2, 240}, {194, 2, 240}}},
      {18, Identity(32, 1), 0x80000001,
       dac + two_inputs + counts + flags_at_184 +
           Fields{
               {20, 4, 0x80000001}, {70, 2, 5}, {104, 4, 0}, {186, 2, 4}, {192, 2, 160}, {194, 2, 250}, {312, 4, 1}}},
      {15, Identity(2, 1), 3, dac + two_inputs + counts + flags_at_184 + Fields{{192, 2, 250}, {194, 2, 250}}},
      {15, Identity(1, 1), 1,
       dac + flags_at_184 +
           Fields{{20, 4, 2},
                  {28, 4, 2},
                  {32, 4, 2},
                  {36, 2, 1},
                  {38, 2, 1},
                  {40, 8, 0x0002000200010001},
                  {104, 8, 0x0004000400030003},
                  {192, 2, 250},
                  {194, 2, 250}}},
      {14, Identity(8, 1), 3, dac + two_inputs + counts + flags_at_176},
      {14, Identity(4, 1), 0xF,
       dac + flags_at_176 +
           Fields{{20, 4, 0xAA},
                  {28, 4, 2},
                  {32, 4, 2},
                  {36, 2, 4},
                  {38, 2, 1},
                  {40, 8, 0x0002000200010001},
                  {104, 8, 0x0004000400030003}}},
      {10, Identity(16, 2), 3,
       dac + two_inputs + counts + words +
           Fields{{28, 4, 0},
                  {70, 2, 5},
                  {170, 2, 0x22},
                  {186, 2, 4},
                  {192, 2, 252},
                  {194, 2, 256},
                  {312, 4, 1},
                  {316, 4, 15}}},
      {9, Identity(2, 2, 2), 3,
       dac + two_inputs + words + Fields{{170, 2, 0x22}, {186, 2, 1}, {192, 2, 0x3F00}, {194, 2, 0x4000}}},
      {12,
       Identity(1, 0) + Fields{{186, 2, 2}},
       1,
       {{20, 4, 1},
        {28, 4, 1},
        {32, 4, 1},
        {36, 2, 1},
        {40, 2, 1},
        {104, 2, 3},
        {176, 2, 1},
        {186, 2, 4},
        {192, 2, 504}}},
  };
  for (const auto& [type, identity, mask, command] : cases) {
    SCOPED_TRACE(testing::Message() << type << ", mask " << mask);
    Bench bench(type, identity);
    qxadc::DeviceInfoBlock block = With(caller + Fields{{12, 4, mask}}, bench.block);
    EXPECT_EQ(bench.driver->PutInfo(block), 0u);
    ExpectCommand(bench.Last(), all + command);
  }
}

TEST(Families, ReadTheirReply) {
  const Fields reply = {{20, 4, 0xA},
                        {24, 4, 1},
                        {28, 4, 2},
                        {32, 4, 8},
                        {40, 2, 1},
                        {42, 2, 2},
                        {46, 2, 1},
                        {72, 8, 1'700'000'000},
                        {80, 8, 77},
                        {97, 1, 1},
                        {99, 1, 9},
                        {104, 2, 3},
                        {168, 2, 2},
                        {176, 2, 5},
                        {178, 2, 6},
                        {180, 2, 7},
                        {182, 2, 8},
                        {184, 2, 0x1A},
                        {186, 2, 3},
                        {188, 2, 200},
                        {190, 2, 9},
                        {192, 2, 300},
                        {194, 2, 100},
                        {196, 4, 0x1234},
                        {200, 8, 0x200000001},
                        {215, 1, 1},
                        {216, 4, 0x11},
                        {220, 4, 0x22},
                        {224, 2, 31},
                        {234, 2, 0x8001},
                        {236, 1, 'T'},
                        {267, 1, 'x'},
                        {284, 4, 1'600'000'000},
                        {296, 4, 0xFFFFFFFE},
                        {304, 4, 3},
                        {312, 4, 4},
                        {316, 4, 0x33},
                        {507, 1, 6}};
  const Fields all = {{752, 4, 200}, {904, 2, 31}, {916, 1, 'T'}, {947, 1, 0}, {1100, 4, 0x11}};
  const Fields plain = {{16, 4, 2}, {20, 4, 8}, {28, 2, 1}, {30, 2, 2}};
  const Fields dac = {{352, 2, 0}, {672, 2, 2}, {1096, 4, 9}, {1104, 4, 0x22}};
  const Fields sizes = {{1124, 2, 252}, {1126, 2, 100}, {1120, 4, 0x33}};
  const Fields flags_at_184 = {
      {712, 2, 0},   {714, 2, 0},  {722, 2, 1}, {724, 2, 1}, {1068, 4, 0}, {1316, 4, 0x1234}, {1488, 8, 1'700'000'000},
      {1496, 8, 77}, {1513, 1, 1}, {1515, 1, 9}};
  const Fields flags_at_176 = {{712, 2, 1},        {714, 2, 1},    {722, 2, 0},       {1068, 4, 1},
                               {720, 1, 3},        {1126, 2, 256}, {1316, 4, 0x1234}, {1488, 8, 1'600'000'000},
                               {1496, 8, -200ull}, {1513, 1, 1},   {1515, 1, 6},      {914, 2, 0},
                               {1116, 4, 0}};
  const Fields words = {{712, 2, 5}, {714, 2, 6}, {716, 2, 7}, {1488, 8, 0}, {1316, 4, 0}};
  const Fields full = plain + dac + sizes + flags_at_184 +
                      Fields{{12, 4, 0xA}, {24, 2, 2}, {720, 1, 3}, {914, 2, 0x8001}, {1116, 4, 4}};
  const struct {
    int type;
    Fields identity;
    Fields block;
    std::uint64_t flags;
    std::uint64_t mask = 0xA;
  } cases[] = {
      {16, Identity(16, 2), full, 0x100000002},
      {17, Identity(4, 4), full, 0x100000002},
      {18, Identity(32, 1), full, 0x100000002},
      {15, Identity(2, 1),
       plain + dac + sizes + flags_at_184 + Fields{{12, 4, 2}, {24, 2, 1}, {720, 1, 0}, {914, 2, 0}, {1116, 4, 0}},
       0x100000002, 2},
      {15, Identity(1, 1), {{12, 4, 3}, {16, 4, 1}, {20, 4, 2}, {28, 2, 2}}, 0x100000002},
      {14, Identity(8, 1), plain + dac + flags_at_176 + Fields{{12, 4, 0xA}}, 0x200000001},
      {14, Identity(4, 1), dac + flags_at_176 + Fields{{12, 4, 3}, {16, 4, 1}, {20, 4, 2}, {28, 2, 2}, {30, 2, 1}},
       0x200000001},
      {10, Identity(16, 2),
       plain + dac + sizes + words + Fields{{12, 4, 0xA}, {720, 1, 0}, {1064, 4, 8}, {1068, 4, 0x1A}, {1116, 4, 4}},
       0x200000001},
      {9, Identity(2, 2),
       plain + dac + words + Fields{{12, 4, 2}, {720, 1, 0}, {1064, 4, 8}, {1126, 2, 256}, {1116, 4, 0}, {1120, 4, 0}},
       0x200000001, 2},
      {12, Identity(1, 0),
       words + Fields{{12, 4, 1},
                      {16, 4, 0},
                      {20, 4, 8},
                      {24, 2, 1},
                      {28, 2, 1},
                      {30, 2, 2},
                      {352, 2, 3},
                      {672, 2, 0},
                      {720, 1, 3},
                      {1064, 4, 0},
                      {1096, 4, 0},
                      {1104, 4, 0},
                      {96, 8, 0x4024000000000000}},
       0x200000001, 1},
  };
  for (const auto& [type, identity, block, expected_flags, mask] : cases) {
    SCOPED_TRACE(testing::Message() << type << " with " << identity[3].value << " inputs");
    Bench bench(type, identity);
    bench.Reply(reply + Fields{{20, 4, mask}});
    std::uint64_t flags = 0;
    EXPECT_EQ(bench.driver->GetFlags(flags), 0u);
    EXPECT_EQ(flags, expected_flags);
    // A failed query must leave all that alone.
    bench.Fail();
    EXPECT_EQ(bench.driver->GetInfo(bench.block), 0x460000u);
    ExpectFields(bench.block, all + block);
    // Nor may a damaged reply switch its channels off for good.
    bench.Fail(false);
    bench.Reply({});
    const std::uint32_t enabled = bench.block.adc_channel_mask;
    EXPECT_EQ(bench.driver->GetInfo(bench.block), 0u);
    EXPECT_EQ(bench.block.adc_channel_mask, enabled);
  }
}

TEST(Families, KeepTheirOrderOfStartsAndStops) {
  const struct {
    int type;
    int serial;
    const char *start_up, *start_dac, *start_adc, *stop_dac, *stop_adc_with_dac, *start_again;
  } cases[] = {
      {16, 7, "#0 0,FF FF,FF 0,0", "0,1 dac+", "adc+ 1,1", "0,FF dac-", "FF,FF adc- dac- 0,0", "adc+ 1,0"},
      {17, 7, "#0 0,FF FF,FF 0,0", "0,1 dac+", "adc+ 1,1", "0,FF dac-", "FF,FF adc- dac- 0,0", "adc+ 1,0"},
      {18, 7, "#0 0,FF FF,FF 0,0", "0,1 dac+", "adc+ 1,1", "0,FF dac-", "FF,FF adc- dac- 0,0", "adc+ 1,0"},
      {15, 7, "#0 0,FF FF,FF 0,0 #19", "0,1 dac+", "adc+ 1,1", "0,FF dac-", "FF,FF adc- dac- 0,0", "adc+ 1,0"},
      {14, 4, "#0 0,FF FF,FF 0,0", "0,1 dac+", "adc+ 1,1", "0,FF dac-", "FF,FF adc- dac- 0,0", "0,0 adc+ 1,0"},
      {14, 3, "#0 0,FF FF,FF 0,0", "0,1 dac+", "adc+ 1,1", "0,FF dac-", "adc- dac- FF,FF 0,0", "adc+ 1,0"},
      {10, 7, "#0 0,FF FF,0 0,0", "dac+ 0,1", "adc+ 1,1", "0,FF dac-", "adc- FF,0 0,0", "adc+ 1,1"},
      {9, 7, "#0 FF,FF FF,FF 0,0", "dac+", "adc+ dac- 1,1 dac+", "dac- FF,FF 1,0", "adc- dac- FF,FF 0,0", "adc+ 1,0"},
      {12, 7, "#0 FF,0 0,0 #19", "", "#0 adc+ 1,0", "", "adc- FF,0 0,0", "#0 adc+ 1,0"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.type);
    const Bench bench(c.type, Identity(2, 1, 3, 3, c.serial));
    const auto story_of = [&](StatusWord (Driver::*operation)(Side), Side side) {
      EXPECT_EQ((*bench.driver.*operation)(side), 0u);
      return bench.device->Story();
    };
    EXPECT_EQ(bench.start_up, c.start_up);
    EXPECT_EQ(story_of(&Driver::Start, Side::kDac), c.start_dac);
    EXPECT_EQ(story_of(&Driver::Start, Side::kAdc), c.start_adc);
    EXPECT_EQ(bench.driver->Start(Side::kAdc), 0x10000u);
    bench.device->Story();
    EXPECT_EQ(story_of(&Driver::Stop, Side::kDac), c.stop_dac);
    story_of(&Driver::Start, Side::kDac);
    EXPECT_EQ(story_of(&Driver::Stop, Side::kAdc), c.stop_adc_with_dac);
    EXPECT_EQ(At(bench.Last(), 4, 4), 0u);
    EXPECT_EQ(story_of(&Driver::Start, Side::kAdc), c.start_again);
  }
}

TEST(FullSpeed, ABlockIsNinePacketsAndReadingFindsItsStart) {
  Bench bench(18, Identity(1, 1), false);
  const auto command = With<qxadc::CardCommand>({{0, 2, 264}, {59, 2, 0x0201}, {511, 1, 3}});
  ASSERT_EQ(bench.driver->RawWrite(command), 0u);
  const std::vector<std::uint8_t>& written = bench.device->last_written;
  EXPECT_EQ(written, Packets(std::bit_cast<Block>(command), 5));
  EXPECT_THAT(std::vector(&written[59], &written[65]), testing::ElementsAre(1, 5, 0, 0x0F, 0x0F, 2));
  EXPECT_THAT(std::vector(written.end() - 2, written.end()), testing::ElementsAre(0x07, 0x0F));

  // Before the reply: the middle of an older one.
  const std::vector<std::uint8_t> older = Packets({}, 1);
  bench.device->replies.insert(bench.device->replies.begin(), &older[3 * 64], &older[8 * 64]);
  qxadc::CardCommand reply;
  EXPECT_EQ(bench.driver->RawRead(reply), 0u);
  EXPECT_EQ(At(reply, 59), 0x0201u);

  // The last packet of one spoils a read, but neither that nor a whole stale reply spoils the next exchange.
  bench.device->replies.assign(older.end() - 64, older.end());
  EXPECT_EQ(bench.driver->RawRead(reply), 0x490000u);
  bench.device->replies.assign(older.begin(), older.end());
  EXPECT_EQ(bench.driver->GetInfo(bench.block), 0u);

  // The stream begins in mid-block, and its second block has a packet of the third.
  ASSERT_EQ(bench.driver->Start(Side::kAdc), 0u);
  bench.device->Feed(std::span(older).subspan(4 * 64));
  for (int number = 1; number <= 4; ++number) {
    std::vector<std::uint8_t> packets = Packets(With({{0, 2, 100u + number}, {504, 8, 0u + number}}), number);
    if (number == 2) ++packets[5 * 64 + 60];
    bench.device->Feed(packets);
  }
  const std::int16_t* const ring = bench.driver->Buffer(Side::kAdc).As<std::int16_t>();
  EXPECT_EQ(bench.driver->GetData().adc_position, 480);
  EXPECT_THAT((std::vector{ring[0], ring[160], ring[320]}), testing::ElementsAre(101, 0, 103));
}

}  // namespace
}  // namespace qelora::drivers::usb
