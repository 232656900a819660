#include <gmock/gmock.h>
#include <sys/mman.h>
#include <unistd.h>

#include <csignal>
#include <numeric>

#include "server/shared/server_info.h"
#include "support/client/client.h"
#include "support/rig.h"
#include "support/wait.h"

namespace qelora::dataport {
namespace {

using testing::Each;
using testing::ElementsAre;

/// A channel that stands still at 300 s, 1000 samples a second, each sample its own number.
class Reading : public testing::Test {
 protected:
  Reading() {
    std::vector<float> block(100'000);
    for (int first = 0; first < 300'000; first += 100'000) {
      std::iota(block.begin(), block.end(), static_cast<float>(first));
      publisher_.Append(block);
    }
    channel_ = client_.WaitForChannel("ramp");
    client_.WaitUntil(channel_, 300);
  }

  test::Rig rig_{{.inputs = {test::Dc(0)}}};
  test::Publisher publisher_{"ramp", 1000};
  test::Client client_;
  int channel_;
};

TEST_F(Reading, BlocksEndAtTheirTimeAcrossTheRingsEnd) {
  EXPECT_EQ(client_.CurrentTime(channel_), 300);
  EXPECT_EQ(client_.CurrentSample(channel_), 300'000);
  std::vector<float> block(4);
  EXPECT_EQ(client_.GetData(channel_, 0, 250.002, block), 0);
  EXPECT_THAT(block, ElementsAre(249'998, 249'999, 250'000, 250'001));
  EXPECT_EQ(client_.GetSamples(channel_, 0, 50'004, block), 0);
  EXPECT_THAT(block, ElementsAre(50'000, 50'001, 50'002, 50'003));

  // Decade 1 ends 20 of its samples early, and each of them is centred 86 inputs after its own place.
  EXPECT_EQ(client_.GetData(channel_, 1, 300, block), 0);
  EXPECT_NEAR(block.back(), (30'000 - 20 - 1) * 10 + 86, 0.5);
  EXPECT_EQ(client_.GetData(channel_, 1, 0.21, block), 0);
  EXPECT_THAT(block, ElementsAre(0, 0, 0, testing::FloatNear(86, 0.01f)));
  EXPECT_EQ(client_.GetSamples(channel_, 1, 210, block), ReadCode::kHasNan);
  EXPECT_THAT(block, ElementsAre(testing::IsNan(), testing::IsNan(), testing::IsNan(), testing::FloatNear(86, 0.01f)));
}

TEST_F(Reading, ARingThatIsClearedDuringTheCopyIsNotDelivered) {
  // The block is read-only, so the copy's first store stops in a handler, which does what the server does first.
  static const std::size_t size = ::getpagesize();
  static void* page;
  static server::PhysChanS* descriptor;
  page = ::mmap(nullptr, size, PROT_READ, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  descriptor = const_cast<server::PhysChanS*>(&client_.PointAllInfo().PhysChan[channel_]);
  struct sigaction clear = {}, before = {};
  clear.sa_handler = [](int) {
    descriptor->WrittenCount = 0;
    ::mprotect(page, size, PROT_READ | PROT_WRITE);
  };
  clear.sa_flags = SA_RESETHAND;
  ::sigaction(SIGSEGV, &clear, &before);
  EXPECT_EQ(client_.GetData(channel_, 0, 300, {static_cast<float*>(page), 100}), ReadCode::kNotWrittenYet);
  ::sigaction(SIGSEGV, &before, nullptr);
  ::munmap(page, size);
}

TEST_F(Reading, WhatAPublisherAbandonsByGoingBackDoesNotPassForTheLapBefore) {
  publisher_.Skip(-20'000);
  publisher_.Append(std::vector<float>(1000, 7));
  ASSERT_TRUE(test::WaitFor([&] { return client_.CurrentSample(channel_) == 281'000; }));
  std::vector<float> block(2);
  EXPECT_EQ(client_.GetSamples(channel_, 0, 50'001, block), ReadCode::kHasNan);
  EXPECT_THAT(block, ElementsAre(testing::IsNan(), 50'000));
  EXPECT_EQ(client_.GetSamples(channel_, 0, 280'001, block), 0);
  EXPECT_THAT(block, ElementsAre(279'999, 7));
}

TEST_F(Reading, RefusesWhatItCannotDeliver) {
  const struct {
    int channel, decade;
    double time_s;
    int size, code;
    float left;
  } cases[] = {{-1, 0, 300, 1, -3, 7},
               {channel_ + 1, 0, 300, 1, -4, 7},
               {channel_, -1, 300, 1, -9, 7},
               {channel_, 5, 300, 1, -10, 7},
               {channel_, 0, 300, 0, -8, 7},
               {channel_, 0, 300, 225'001, -8, 7},
               {channel_, 0, 300.001, 10, -11, 0},
               {channel_, 0, 1e300, 10, -11, 0},
               {channel_, 0, std::nan(""), 10, -11, 0},
               {channel_, 0, -0.0001, 10, -12, 7},
               {channel_, 0, 50.009, 10, -14, 0}};
  for (const auto& [channel, decade, time_s, size, code, left] : cases) {
    std::vector<float> block(size, 7);
    EXPECT_EQ(client_.GetData(channel, decade, time_s, block), code) << time_s;
    EXPECT_THAT(block, Each(left)) << code;
  }
  std::vector<float> block(225'000, 7);
  EXPECT_EQ(client_.GetDataNet(channel_, 0, 300, std::span(block).first(125'001)), -8);
  EXPECT_EQ(client_.GetDataNet(channel_, 0, 301, std::span(block).first(1)), -11);
  EXPECT_EQ(block[0], 7);
  EXPECT_EQ(client_.GetData(channel_, 0, 300, block), 0);
}

TEST_F(Reading, ResamplesFromTheNextFasterDecade) {
  std::vector<float> block(4);
  EXPECT_EQ(client_.GetDatawFreq(channel_, 1000, 100, block), 0);
  EXPECT_THAT(block, ElementsAre(99'996, 99'997, 99'998, 99'999));
  EXPECT_EQ(client_.GetDatawFreq(channel_, 400, 100, block), 0);
  EXPECT_THAT(block, ElementsAre(99'989, 99'991.5, 99'994, 99'996.5));
  EXPECT_EQ(client_.GetDatawFreq(channel_, 25, 100, block), 0);
  EXPECT_NEAR(block[0], (10'000 - 20 - 17) * 10 + 86, 0.5);
  EXPECT_NEAR(block[3] - block[0], 120, 0.5);

  test::Publisher broken("broken", 1000);
  broken.Append(std::vector<float>(5, 1));
  broken.Skip(5);
  broken.Append(std::vector<float>(5, 2));
  const int channel = client_.WaitForChannel("broken");
  client_.WaitUntil(channel, 0.015);
  EXPECT_EQ(client_.GetDatawFreq(channel, 400, 0.015, block), 1) << "the rest is delivered";
  EXPECT_EQ(block[3], 2);
  EXPECT_EQ(client_.GetDatawFreq(channel_, 0, 100, block), -22);
  EXPECT_EQ(client_.GetDatawFreq(channel_, 1e-20f, 100, block), -8);
}

}  // namespace
}  // namespace qelora::dataport
