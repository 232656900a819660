#include "frame/result_channel.h"

#include <gtest/gtest.h>

#include <array>
#include <cmath>

#include "server/shared/server_info.h"
#include "support/client/client.h"
#include "support/instrument/lagging_record.h"
#include "support/rig.h"
#include "support/wait.h"

namespace qelora::frame {
namespace {

class ResultChannelTest : public testing::Test {
 protected:
  /// Returns the channel's index.
  int Publish(float rate_hz) {
    EXPECT_EQ(port_.ConnectVrtCh(1), 0);
    EXPECT_EQ(result_.Describe({.name = "Result", .unit = "V", .rate_hz = rate_hz, .max_level = 10, .min_level = 1}),
              0);
    rate_hz_ = rate_hz;
    return client_.WaitForChannel("Result");
  }

  Block BlockAt(double end_s, double step_s, int length) const {
    Block block;
    block.shape = {.rate_hz = rate_hz_, .length = length, .step_s = step_s};
    block.end_s = end_s;
    block.continues = true;
    return block;
  }

  test::Rig rig_{test::RigModule{.inputs = {test::Dc(0)}}};
  test::Client client_;
  dataport::CDataportCtrl port_;
  ResultChannel result_{port_};
  float rate_hz_ = 0;
};

TEST_F(ResultChannelTest, AConstantFillsAStepThatIsLongerThanItsBlockAndThanOneWrite) {
  const int channel = Publish(200'000);
  result_.PutConstant(BlockAt(1, 1, 1000), 1);
  result_.PutConstant(BlockAt(2, 1, 1000), 2);

  std::vector<float> expected(220'000, 2);
  std::fill_n(expected.begin(), 20'000, 1);
  EXPECT_TRUE(client_.ReadAt(channel, 2, 220'000) == expected);
  EXPECT_EQ(client_.CurrentTime(channel), 2);
}

TEST_F(ResultChannelTest, RampsLeadFromValueToValue) {
  const int channel = Publish(3);
  // Nothing comes before the first value.
  Block first = BlockAt(1, 1, 3);
  first.continues = false;
  result_.PutRamp(first, 4);
  EXPECT_EQ(client_.ReadAt(channel, 1, 3), (std::vector<float>{4, 4, 4}));
  result_.PutRamp(BlockAt(2, 1, 3), 8);
  EXPECT_EQ(client_.ReadAt(channel, 2, 4), (std::vector<float>{4, 5, 6, 7}));

  result_.PutRamps(BlockAt(3, 1, 3), std::vector<float>{10, 0});
  EXPECT_EQ(client_.ReadAt(channel, 3, 4), (std::vector<float>{8, 9, 10, 5}));

  // A gap ends with the first value after it.
  result_.PutRamp(BlockAt(4, 1, 3), NAN);
  EXPECT_TRUE(std::isnan(client_.ReadAt(channel, 4, 1)[0]));
  result_.PutRamp(BlockAt(5, 1, 3), 7);
  EXPECT_EQ(client_.ReadAt(channel, 5, 3), (std::vector<float>{7, 7, 7}));
}

TEST_F(ResultChannelTest, HoldsNothingOfItsFormerSourceUnderTheNewName) {
  const int channel = Publish(1000);
  const auto describe = [&](const QString& source, int number) {
    const ChannelInfo info{.id = 20, .name = source, .rate_hz = 1000, .number = number};
    result_.DescribeAsResultOf(info, {.title = "Mean", .unit = "V", .max_level = 10, .min_level = 1});
    client_.WaitForChannel("Mean " + source);
  };
  describe("A", 7);
  result_.PutConstant(BlockAt(5, 5, 1000), 1);
  for (const int number : {7, 8}) {  // Its program has started again.
    describe("A, renamed", number);
    EXPECT_EQ(client_.ReadAt(channel, 5, 2), (std::vector<float>{1, 1}));
  }
  describe("B", 9);
  for (const float value : client_.ReadAt(channel, 5, 5000)) ASSERT_TRUE(std::isnan(value));
}

TEST_F(ResultChannelTest, KeepsTheResultsOfChannelsThatItsProgramSorts) {
  ASSERT_EQ(port_.ConnectVrtCh(2), 0);
  ResultChannel second(port_, 1);
  const ChannelDescription a{.name = "A", .unit = "V", .rate_hz = 1000, .max_level = 10, .min_level = 1, .source = 7};
  ChannelDescription b = a;
  b.name = "B";
  b.source = 8;
  result_.Describe(a);
  second.Describe(b);
  second.PutConstant(5, 5000, 1);
  EXPECT_EQ(client_.ReadAt(client_.WaitForChannel("B"), 5, 2), (std::vector<float>{1, 1}));
  ASSERT_EQ(port_.ReorderVirtualChannels(std::array{1, 0}), 0);
  result_.SetNumber(1);
  second.SetNumber(0);
  result_.Describe(a);
  second.Describe(b);
  EXPECT_EQ(client_.ReadAt(client_.WaitForChannel("B"), 5, 2), (std::vector<float>{1, 1}));
}

TEST_F(ResultChannelTest, BearsNoRecordsNameOnceThatHasEnded) {
  Publish(1000);
  const auto describe = [&](const ChannelInfo& source) {
    result_.DescribeAsResultOf(source, {.title = "Mean", .unit = "V", .max_level = 10, .min_level = 1});
  };
  describe({.id = 20, .name = "of B", .rate_hz = 1000});
  client_.WaitForChannel("Mean of B");
  const test::LaggingRecord record(port_);
  client_.WaitForChannel("Tone1");
  describe({.id = 0, .name = "of Tone1", .rate_hz = 25'000, .from_record = true});
  client_.WaitForChannel("Mean of Tone1");
  port_.PointAllInfo().ReaderMode = server::PlaybackMode::kLeave;
  ASSERT_TRUE(test::WaitFor([&] { return port_.IsFileGPS() == 0; }));
  describe({.own = true});  // B has left the list meanwhile.
  client_.WaitForChannel("Mean of B");
}

}  // namespace
}  // namespace qelora::frame
