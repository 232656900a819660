#include <gmock/gmock.h>

#include <QThread>
#include <cmath>
#include <deque>
#include <latch>
#include <numeric>

#include "frame/aligned_read.h"
#include "frame/block_reader.h"
#include "frame/multi_reader.h"
#include "frame/result_queue.h"
#include "support/client/client.h"
#include "support/rig.h"
#include "support/signals.h"
#include "support/wait.h"

namespace qelora::frame {
namespace {

using test::Publisher;
using test::WaitFor;

std::vector<float> Count(std::int64_t first, int size) {
  std::vector<float> samples(size);
  std::iota(samples.begin(), samples.end(), static_cast<float>(first));
  return samples;
}

class Reader : public testing::Test {
 protected:
  void Start(ReadPlan plan) {
    reader_.Prepare(std::move(plan));
    queue_.Clear();
    blocks_.clear();
    reader_.Start([this](const Block& block) { queue_.Post(block); });
  }
  bool WaitForBlocks(std::size_t count) {
    return WaitFor([&] { return blocks_.size() >= count; });
  }

  test::Rig rig_{test::RigModule{
      .inputs = {test::Sine(100, 1), test::Ramp(), test::Ramp(), test::Sine(30, 1), test::Sine(30, 1)}}};
  test::Client client_;
  std::vector<Block> blocks_;
  ResultQueue<Block> queue_{Delivery::kEvery, [this](const Block& block) { blocks_.push_back(block); }};
  CThreadDataport reader_{client_};
};

TEST_F(Reader, ReadsTenBlocksASecond) {
  Start({});
  ASSERT_TRUE(WaitForBlocks(11));
  for (int i = 0; i <= 10; ++i) {
    ASSERT_EQ(blocks_[i].samples[0].size(), 2500);
    EXPECT_NEAR(test::Rms(blocks_[i].samples[0]), 707.1, 0.1);
    EXPECT_EQ(blocks_[i].end, blocks_[0].end + 2500 * i);
    EXPECT_EQ(blocks_[i].continues, i > 0);
  }
  EXPECT_NEAR(blocks_[10].end_s - blocks_[0].end_s, 1, 1e-9);
}

TEST_F(Reader, ASlowWindowGetsAnUnbrokenRampAndHoldsNobodyUp) {
  Publisher ramp("ramp", 3125);  // 312.5 samples in a step
  std::vector<float> seen;
  std::atomic<int> read = 0;
  ResultQueue<Block> slow(Delivery::kEvery, [&](const Block& block) {
    QThread::msleep(30);
    seen.insert(seen.end(), block.samples[0].begin(), block.samples[0].end());
  });
  reader_.Start({.channels = {client_.WaitForChannel("ramp")}, .start = StartRule::kNow}, [&](const Block& block) {
    slow.Post(block);
    ++read;
  });
  ramp.Append(Count(0, 20 * 312));

  // No event loop: the window is stuck.
  for (const QDeadlineTimer patience(test::kPatience); read < 20 && !patience.hasExpired();) QThread::msleep(1);
  EXPECT_EQ(read, 20);
  EXPECT_TRUE(WaitFor([&] { return seen.size() >= 20 * 312; }));
  EXPECT_TRUE(seen == Count(0, 20 * 312));
  reader_.Stop();
}

TEST_F(Reader, FitsThePlanToTheChannelAndItsRing) {
  const struct {
    ReadPlan plan;
    int length;
    std::int64_t step;
  } cases[] = {
      {{.step_s = 0.01f}, 250, 250},
      {{.step_s = 0.1, .length = 7500}, 7500, 2500},
      {{.step_s = 10}, 125'000, 250'000},
      {{.length = 250'000, .ring_share = 0.9}, 225'000, 2500},
      {{.step_s = 0.1, .decade = 3}, 2, 2000},
      {{.step_s = 0.1, .length = 9000, .decade = 3}, 4500, 2500},
      {{.channels = {99}, .step = 64, .decade = 1}, 64, 640},
      {{.step_s = NAN, .decade = -7}, 1, 1},
  };
  for (const auto& [plan, length, step] : cases) {
    const BlockShape shape = reader_.Prepare(plan);
    EXPECT_EQ(shape.length, length);
    EXPECT_EQ(shape.step, step);
  }
  EXPECT_FALSE(reader_.SetBlockSize(0));
  EXPECT_FALSE(reader_.SetBlockSize(125'001));
  EXPECT_TRUE(reader_.SetBlockSize(125'000));
}

TEST_F(Reader, ABlockFitsIntoTheRingOfAFasterChannel) {
  const Publisher fast("fast", 200'000);
  ReadPlan plan{.channels = {0, client_.WaitForChannel("fast")}, .step_s = 2};
  const int length = reader_.Prepare(plan).length;
  EXPECT_NEAR(length, 28'125, 25) << "of the 250,000 samples at 200 kHz nine tenths can be read";
  std::vector<float> samples(length);
  EXPECT_NE(ReadAligned(client_, plan.channels[1], 0, 0, 0, samples), dataport::ReadCode::kBadSize);
  samples.resize(length + 2);
  EXPECT_EQ(ReadAligned(client_, plan.channels[1], 0, 0, 0, samples), dataport::ReadCode::kBadSize);

  plan.other_rates = OtherRates::kKeep;
  EXPECT_EQ(reader_.Prepare(plan).length, 50'000);
}

TEST_F(Reader, PassesOverWhatTheRingHasOverwritten) {
  Publisher ramp("ramp", 10'000);
  Start({.channels = {client_.WaitForChannel("ramp")}});
  reader_.Pause();
  for (int i = 0; i < 4; ++i) ramp.Append(Count(i * 100'000, 100'000));
  client_.WaitUntil(client_.WaitForChannel("ramp"), 40);
  reader_.Resume();

  ASSERT_TRUE(WaitFor([&] { return !blocks_.empty() && blocks_.back().end == 400'000; }));
  EXPECT_FALSE(blocks_.front().continues);
  for (const Block& block : blocks_) ASSERT_TRUE(block.samples[0] == Count(block.end - 1000, 1000)) << block.end;
}

TEST_F(Reader, WaitsForAllChannelsAndTreatsRatesAndGapsAsAsked) {
  Publisher first("first", 1000), second("second", 500);
  const std::vector channels{client_.WaitForChannel("first"), client_.WaitForChannel("second")};
  first.Append(Count(0, 1000));
  second.Append(Count(0, 120));
  second.Skip(30);
  second.Append(Count(150, 50));

  const auto read_from_start = [&](ReadPlan plan) {
    const CCustomQelThread::Hold hold(reader_);
    Start(std::move(plan));
    reader_.SetTime(0.2);
  };
  read_from_start({.channels = channels, .other_rates = OtherRates::kKeep});
  ASSERT_TRUE(WaitForBlocks(3));
  EXPECT_EQ(blocks_[0].samples[1], Count(50, 50));
  EXPECT_EQ(blocks_[1].result, 1);
  EXPECT_FALSE(blocks_[2].continues) << "it follows a gap";
  test::RunEventsFor(std::chrono::milliseconds(60));
  EXPECT_EQ(blocks_.size(), 3) << "the second channel ends at 0.4 s";

  second.Append(Count(200, 250));
  read_from_start({.channels = channels, .accept = Accept::kWithoutNan});
  ASSERT_TRUE(WaitForBlocks(2));
  ASSERT_EQ(blocks_[0].samples[1].size(), 100);
  EXPECT_FLOAT_EQ(blocks_[0].samples[1][11], blocks_[0].samples[0][11] / 2) << "both are of the same moment";
  EXPECT_GT(blocks_[1].end, 300);
  EXPECT_FALSE(blocks_[1].continues);
}

TEST_F(Reader, ReadsAnyRateAtTheVeryMomentsOfTheLead) {
  // Each channel holds its own time, which straight lines and filters leave as it is.
  constexpr double kSeconds = 3;
  std::deque<Publisher> publishers;
  std::vector<int> channels;
  for (const float rate_hz : {1000, 4096, 10'000}) {
    const QString name = QString::number(rate_hz);
    std::vector<float> times = Count(0, static_cast<int>(kSeconds * rate_hz));
    for (float& time_s : times) time_s /= rate_hz;
    publishers.emplace_back(name, rate_hz).Append(times);
    channels.push_back(client_.WaitForChannel(name));
  }
  for (const int channel : channels) client_.WaitUntil(channel, kSeconds);

  std::vector<float> expected(100), read(100);
  for (const int lead : channels) {
    for (const int other : channels) {
      for (const int decade : {0, 1}) {
        SCOPED_TRACE(testing::Message() << client_.Frequency(other) << " Hz at the moments of "
                                        << client_.Frequency(lead) << " Hz, decade " << decade);
        const float rate_hz = client_.Frequency(lead);
        const double ahead_s = ReadAheadTime(client_.Frequency(other), rate_hz, decade);
        const double end_s = std::floor((kSeconds - std::max(ahead_s, 0.0)) * rate_hz) / rate_hz;
        ASSERT_EQ(client_.GetData(lead, decade, end_s, expected), 0);
        ASSERT_EQ(ReadAligned(client_, other, lead, decade, end_s, read), 0);
        for (std::size_t i = 0; i < read.size(); ++i) ASSERT_NEAR(read[i], expected[i], 0.01 / rate_hz) << i;
      }
    }
  }
}

TEST_F(Reader, ReadsASlowerChannelToItsVeryEnd) {
  Publisher fast("fast", 25'000), slow("slow", 100);
  fast.Append(Count(0, 50'000));
  const int lead = client_.WaitForChannel("fast"), channel = client_.WaitForChannel("slow");
  std::vector<float> read(100);
  slow.Append(Count(0, 50));
  for (int count = 51; count <= 150; ++count) {
    const double newest_s = slow.Append(Count(count, 1));
    client_.WaitUntil(channel, newest_s);
    EXPECT_EQ(ReadAligned(client_, channel, lead, 0, newest_s - ReadAheadTime(100, 25'000, 0), read), 0) << newest_s;
  }
}

TEST_F(Reader, KeepsAToneOfAnyRateWithinTheBandThatBothChannelsHold) {
  constexpr double kSeconds = 0.4, kToneHz = 8000;
  std::deque<Publisher> publishers;
  std::vector<int> channels;
  for (const float rate_hz : {25'000, 58'125, 250'000}) {
    const QString name = QString::number(rate_hz);
    publishers.emplace_back(name, rate_hz).Append(test::SineBlock(kSeconds * rate_hz, kToneHz / rate_hz));
    channels.push_back(client_.WaitForChannel(name));
  }
  for (const int channel : channels) client_.WaitUntil(channel, kSeconds);
  std::vector<float> tone(1000), read(1000);
  for (const int lead : channels) {
    for (const int other : channels) {
      ASSERT_EQ(client_.GetData(lead, 0, kSeconds - 0.1, tone), 0);
      ASSERT_EQ(ReadAligned(client_, other, lead, 0, kSeconds - 0.1, read), 0);
      EXPECT_THAT(read, testing::Pointwise(testing::FloatNear(0.015f), tone))
          << client_.Frequency(other) << " Hz beside " << client_.Frequency(lead);
    }
  }
}

TEST_F(Reader, ComparesOnlyWhatIsOfTheSameMomentsAfterAPauseOfTheModules) {
  const struct {
    std::vector<int> channels;
    int decade;
    float tolerance;
  } cases[] = {{{1, 2}, 0, 0}, {{3, 4}, 2, 1}};
  for (const auto& [channels, decade, tolerance] : cases) {
    Start({.channels = channels, .decade = decade, .accept = Accept::kWithoutNan});
    ASSERT_TRUE(WaitForBlocks(2));
    // While it is off, only the other channel's time moves on.
    for (const int on : {0, 1}) {
      ASSERT_EQ(client_.OnOffChannel(0, channels[0], on), on);
      client_.WaitSeconds(channels[1], 0.5);
    }
    ASSERT_TRUE(WaitForBlocks(blocks_.size() + 10));
    for (const Block& block : blocks_) {
      EXPECT_THAT(block.samples[0], testing::Pointwise(testing::FloatNear(tolerance), block.samples[1])) << block.end_s;
    }
    EXPECT_EQ(std::ranges::count(blocks_, false, &Block::continues), 2);
  }
}

TEST(ReaderOfAModule, TakesNoSilenceForSamplesWhenAnotherModuleIsPluggedIn) {
  const test::RigModule module{.inputs = {test::Dc(1)}};
  const test::Rig rig(module);
  test::Client client;
  std::vector<Block> blocks;
  ResultQueue<Block> queue{Delivery::kEvery, [&](const Block& block) { blocks.push_back(block); }};
  CThreadDataport reader(client);
  reader.Start({.length = 5000}, [&](const Block& block) { queue.Post(block); });
  ASSERT_TRUE(WaitFor([&] { return blocks.size() >= 10; }));

  rig.Rewrite({module, {.serial = 7, .inputs = {test::Dc(1)}}});
  ASSERT_TRUE(WaitFor([&] { return client.QuanChan() == 2; }));
  client.WaitSeconds(1, 1);
  reader.Stop();
  for (const Block& block : blocks) {
    EXPECT_THAT(block.samples[0], testing::Each(testing::AnyOf(testing::IsNan(), testing::FloatNear(1000, 1))));
  }
}

TEST_F(Reader, HasNoNumbersForTheTimeBeforeAChannelBegins) {
  Publisher ramp("ramp", 1000);
  Start({.channels = {client_.WaitForChannel("ramp")}, .length = 150, .start = StartRule::kNow, .pad_start = true});
  ASSERT_TRUE(WaitForBlocks(1));
  EXPECT_THAT(blocks_[0].samples[0], testing::Each(testing::IsNan()));
  ramp.Append(Count(0, 100));
  ASSERT_TRUE(WaitForBlocks(2));
  EXPECT_TRUE(std::isnan(blocks_[1].samples[0][49]));
  EXPECT_EQ(blocks_[1].samples[0][50], 0);
  EXPECT_EQ(blocks_[1].result, dataport::ReadCode::kHasNan);
}

TEST(ReaderOfTwoModules, TakesSamplesOfOneMomentHoweverFarTheirClocksHaveDriftedApart) {
  constexpr double kStepS = 0.1;
  const QStringList pulses = {test::Gated(test::Dc(1), 0, 0.05, 3)};
  const test::Rig rig({{.serial = 1, .rate_hz = 250'000, .inputs = pulses},
                       {.serial = 2, .rate_hz = 250'000, .inputs = pulses, .more_keys = R"("drift": -50000)"}});
  test::Client client;
  client.WaitSeconds(0, 20);
  EXPECT_GT(client.CurrentTime(0) - client.CurrentTime(1), 0.9) << "as long as a ring lasts";

  using Edges = std::array<std::vector<double>, 2>;
  Edges edges_s;
  ResultQueue<std::pair<int, double>> queue{Delivery::kEvery,
                                            [&](const auto& edge) { edges_s[edge.first].push_back(edge.second); }};
  std::optional<Publisher> leaving(std::in_place, "leaving", 250'000);
  leaving->SetSource(0, client.Ref(0)->number);
  const int lead = client.WaitForChannel("leaving");
  CThreadDataport reader(client);
  const auto take_edges = [&, last = std::array{1e9f, 1e9f}](const Block& block) mutable {
    for (const int side : {0, 1}) {
      const std::vector<float>& samples = block.samples[block.samples.size() - 2 + side];
      const auto edge = std::ranges::find_if(samples, [](float x) { return x > 500; });
      if (edge != samples.end() && last[side] < 500) {
        queue.Post({side, block.end_s - kStepS + (edge - samples.begin()) / block.shape.rate_hz});
      }
      last[side] = samples.back();
    }
  };
  const auto compare_two_more = [&] {
    const std::size_t count = edges_s[0].size() + 2;
    ASSERT_TRUE(WaitFor([&] { return edges_s[0].size() >= count && edges_s[1].size() >= count; }));
    reader.Pause();
    for (std::size_t edge = 0; edge < count; ++edge) EXPECT_NEAR(edges_s[0][edge], edges_s[1][edge], 0.04) << edge;
  };
  reader.Start({.channels = {0, 1}, .step_s = kStepS}, take_edges);
  compare_two_more();
  reader.Start({.channels = {lead, 0, 1}, .optional = {true}, .step_s = kStepS}, take_edges);
  leaving.reset();
  client.WaitForNoChannel("leaving");
  compare_two_more();

  std::array<std::atomic<int>, 2> read = {};
  std::atomic<int> badly_joined = 0;
  CThreadDataportmulti meter(client);
  meter.Create(2, [&, last_end_s = std::array{0.0, 0.0}](const ChannelRecord& record, int index) mutable {
    if (record.result != 0) return;
    const double begin_s = record.block_time_s - record.buffer.size() / 250'000.0;
    const double apart_s = std::abs(begin_s - std::exchange(last_end_s[index], record.block_time_s));
    badly_joined += apart_s > 1e-6 && apart_s < kStepS / 2;  // A whole step may be lost on a busy computer.
    ++read[index];
  });
  for (const int channel : {0, 1}) {
    meter.SelectRecord(channel);
    meter.SetChannel(channel);
  }
  meter.SyncTime(0, StartRule::kTenth);
  meter.Resume();
  EXPECT_TRUE(WaitFor([&] { return read[0] >= 20 && read[1] >= 20; }));
  meter.Stop();
  EXPECT_EQ(badly_joined, 0);
}

TEST(ReaderOfTwoModules, ABlockOverPausesHasItsMomentsInLineOnAllSides) {
  const QStringList pulses = {test::Gated(test::Dc(1), 0, 0.05, 0.5)};
  const test::Rig rig({{.serial = 1, .inputs = pulses, .dac_outputs = 1},
                       {.serial = 2, .inputs = pulses, .more_keys = R"("drift": -10000)"},
                       {.serial = 3, .inputs = pulses, .more_keys = R"("drift": 10000)"},
                       {.serial = 4, .rate_hz = 20'000, .inputs = pulses, .more_keys = R"("drift": 10000)"}});
  test::Client client;
  client.WaitSeconds(0, 14.25);  // Between two pulses, as a pause blots out an edge that is near.
  const double pause_s = client.CurrentTime(0);
  {
    dataport::CDataportCtrl
        generator;  // The modules pause when it takes the output, and again when it gives that back.
    ASSERT_EQ(generator.ConnectDac(0), 0);
    client.ReadNext(0, 2500);
  }
  const double returned_s = client.CurrentTime(0);
  ASSERT_TRUE(WaitFor([&] { return client.QuanChan() == 4; }));
  client.ReadNext(0, 25'000);

  constexpr double kBeginS = 12.8;
  constexpr double kNearS = 0.03;  // The server tells a drift in steps of 20 ms.
  const double end_s = std::floor(10 * client.CurrentTime(1)) / 10 - 0.1;
  for (const int decade : {0, 1}) {
    const double rate_hz = client.Frequency(0) / server::kDecadeFactors[decade];
    const auto edges_s = [&](int channel) {
      std::vector<float> samples(std::lround((end_s - kBeginS) * rate_hz));
      EXPECT_EQ(ReadAligned(client, channel, 0, decade, end_s, samples), dataport::ReadCode::kHasNan);
      std::vector<double> edges;
      for (std::size_t n = 1; n < samples.size(); ++n) {
        if (samples[n - 1] < 500 && samples[n] >= 500) edges.push_back(end_s - (samples.size() - n) / rate_hz);
      }
      return edges;
    };
    std::vector<double> lead_s = edges_s(0);
    std::erase_if(lead_s, [&](double edge_s) { return edge_s > end_s - 2 * kNearS; });
    EXPECT_LT(lead_s.front(), pause_s);
    EXPECT_GT(lead_s.back(), returned_s);
    for (const int channel : {1, 2, 3}) {
      const std::vector<double> others_s = edges_s(channel);
      for (const double edge_s : lead_s) {
        EXPECT_THAT(others_s, testing::Contains(testing::DoubleNear(edge_s, kNearS))) << channel << ' ' << decade;
      }
    }
  }

  // A block may also begin where a pause does, or anywhere between two samples beside it.
  const double since_s = end_s - client.ClockLagSince(1, 0, end_s);
  const auto until_pause = std::lround(since_s * client.Frequency(0) / server::kDecadeFactors[1]);
  SampleTimes lead = SampleTimes::Of(client, 0);
  for (int shift = 0; shift < server::kDecadeFactors[1]; ++shift, ++lead.origin) {
    for (std::int64_t length = until_pause - 20; length < until_pause + 20; ++length) {
      std::vector<float> samples(length);
      ASSERT_EQ(ReadAligned(client, 1, lead, 1, end_s, samples), dataport::ReadCode::kHasNan) << shift << ' ' << length;
    }
  }
}

TEST_F(Reader, LosesNoBlockWhileAPublisherWritesItsPastAnew) {
  Publisher ramp("ramp", 1000);
  reader_.Start({.channels = {client_.WaitForChannel("ramp")}}, [&](const Block& block) {
    if (block.end == 100) ramp.PutData(0, 0.1, Count(0, 100));
    queue_.Post(block);
  });
  ramp.Append(Count(0, 1000));
  EXPECT_TRUE(WaitForBlocks(1));
  test::RunEventsFor(std::chrono::milliseconds(60));
  ramp.PutData(0, 1, Count(100, 900));
  EXPECT_TRUE(WaitForBlocks(10));
  reader_.Stop();
}

TEST_F(Reader, LosesNoValueThatComesBackAfterALongTime) {
  Publisher ramp("ramp", 1000);
  const int channel = client_.WaitForChannel("ramp");
  Start({.channels = {channel}, .accept = Accept::kWithoutNan});
  ramp.Append(Count(0, 1000));
  ASSERT_TRUE(WaitForBlocks(9));
  for (int tenth = 10; tenth < 40; ++tenth) ramp.Append(std::vector<float>(100, NAN));
  ASSERT_TRUE(client_.IsValueless(channel));
  test::RunEventsFor(std::chrono::milliseconds(500));
  {
    const CCustomQelThread::Hold hold(reader_);
    ramp.Append(Count(4000, 1000));
    client_.WaitUntil(channel, 5);
  }
  ASSERT_TRUE(WaitFor([&] { return blocks_.back().end == 5000; }));
  const auto back = std::ranges::find_if(blocks_, [](const Block& block) { return block.end > 1000; });
  EXPECT_EQ(back->samples[0], Count(4000, 100));
}

TEST_F(Reader, GoesOnWhenAPublisherSetsItsChannelsTimeBack) {
  Publisher ramp("ramp", 1000);
  const int channel = client_.WaitForChannel("ramp");
  ramp.PutData(0, 500, Count(0, 100));
  client_.WaitUntil(channel, 500);
  Start({.channels = {channel}});
  EXPECT_TRUE(WaitFor([&] {
    ramp.Append(Count(0, 100));
    return blocks_.size() >= 5;
  }));
  EXPECT_LT(blocks_.front().end_s, 500);
}

TEST_F(Reader, FollowsAChannelThatMovesInTheList) {
  auto above = std::make_unique<Publisher>("above", 1000);
  Publisher ramp("ramp", 1000);
  const int index = client_.WaitForChannel("ramp");
  Start({.channels = {index}});

  above.reset();
  client_.WaitForNoChannel("above");
  ramp.Append(Count(0, 100));
  ASSERT_TRUE(WaitForBlocks(1));
  EXPECT_EQ(blocks_[0].channels[0], index - 1);
  EXPECT_EQ(blocks_[0].samples[0], Count(0, 100));
}

TEST_F(Reader, CountsInTheListByWhichItsChannelsWereChosen) {
  std::optional<Publisher> first(std::in_place, "first", 1000);
  Publisher chosen("chosen", 1000);
  const int index = client_.WaitForChannel("chosen");
  reader_.CountIn(ChannelList::Read(client_));
  const Publisher next("next", 1000);
  first.reset();
  ASSERT_TRUE(WaitFor([&] { return client_.FindChannelByName("next") == index; }));

  Start({.channels = {index}});
  EXPECT_TRUE(reader_.IsOn(std::array{index}));
  chosen.Append(Count(0, 200));
  ASSERT_TRUE(WaitForBlocks(1));
  EXPECT_EQ(blocks_[0].samples[0], Count(blocks_[0].end - 100, 100));
}

TEST_F(Reader, FollowsAChannelThatMovesWhileItCatchesUp) {
  auto above = std::make_unique<Publisher>("above", 1000);
  Publisher ramp("ramp", 1000), below("below", 1000);
  const int index = client_.WaitForChannel("ramp");
  client_.WaitUntil(index, ramp.Append(Count(0, 1000)));
  client_.WaitUntil(index + 1, below.Append(Count(5000, 1000)));
  std::latch moved(1);
  {
    const CCustomQelThread::Hold hold(reader_);
    reader_.Start({.channels = {index}}, [&](const Block& block) {
      queue_.Post(block);
      moved.wait();
    });
    reader_.SetTime(0.1);
  }
  EXPECT_TRUE(WaitForBlocks(1));
  above.reset();
  client_.WaitForNoChannel("above");
  moved.count_down();

  EXPECT_TRUE(WaitForBlocks(10));
  reader_.Stop();
  for (const Block& block : blocks_) ASSERT_TRUE(block.samples[0] == Count(block.end - 100, 100)) << block.end;
}

TEST_F(Reader, BringsABlockAgainWhoseHandlerMayHaveReadMoreOfANeighbour) {
  std::optional<Publisher> above(std::in_place, "above", 1000);
  Publisher ramp("ramp", 1000), below("below", 1000);
  const int index = client_.WaitForChannel("ramp");
  client_.WaitUntil(index, ramp.Append(Count(0, 1000)));
  client_.WaitUntil(index + 1, below.Append(Count(5000, 1000)));
  std::latch moved(1);
  {
    const CCustomQelThread::Hold hold(reader_);
    reader_.Start({.channels = {index}}, [&](Block& block) {
      if (block.end == 300) moved.wait();
      block.samples[0].resize(200);
      EXPECT_EQ(client_.GetData(block.channels[0], 0, block.end_s, block.samples[0]), 0);
      if (!reader_.RepeatIfShifted()) queue_.Post(block);
    });
    reader_.SetTime(0.2);
  }
  EXPECT_TRUE(WaitForBlocks(1));
  above.reset();
  client_.WaitForNoChannel("above");
  moved.count_down();

  EXPECT_TRUE(WaitForBlocks(9));
  reader_.Stop();
  for (int i = 0; i < 9; ++i) {
    EXPECT_EQ(blocks_[i].samples[0], Count(100 * i, 200));
    EXPECT_EQ(blocks_[i].continues, i > 0);
  }
}

TEST_F(Reader, BeginsAnewAtANewTimeZeroHoweverSoonThatComes) {
  Publisher copy("copy", 25'000);
  CThreadDataport copier(client_);
  copier.Start({}, [&](const Block& block) { copy.PutData(0, block.end_s, block.samples[0]); });
  Start({.channels = {client_.WaitForChannel("copy")}});
  ASSERT_TRUE(WaitForBlocks(1));
  client_.StartAnew();
  ASSERT_TRUE(WaitForBlocks(blocks_.size() + 1));
  const auto last_before = std::ranges::adjacent_find(blocks_, std::greater(), &Block::end_s);
  ASSERT_NE(last_before, blocks_.end()) << "it waited until the old time came again";
  EXPECT_LT(last_before[1].end_s, 0.5);
  EXPECT_FALSE(last_before[1].continues);
}

TEST_F(Reader, ANewTimeZeroOutdatesWhenItsChannelGotAnotherUnit) {
  Publisher copy("copy", 25'000);
  CThreadDataport copier(client_);
  copier.Start({}, [&](const Block& block) { copy.PutData(0, block.end_s, block.samples[0]); });
  const int channel = client_.WaitForChannel("copy");
  Start({.channels = {channel}});
  client_.WaitUntil(channel, 1);
  copy.VrtChnInfo(0, "copy", "g", 25'000, 10, 0.1f, 1);
  ASSERT_TRUE(WaitFor([&] { return client_.Conversion(channel) == "g"; }));
  Start({.channels = {channel}});
  ASSERT_TRUE(WaitForBlocks(1));
  const double changed_s = blocks_[0].scale_start_s;
  EXPECT_GE(changed_s, 1);

  client_.StartAnew();
  blocks_.clear();
  ASSERT_TRUE(WaitFor([&] { return !blocks_.empty() && blocks_.back().end_s > changed_s; }));
  EXPECT_LT(blocks_.back().scale_start_s, 0.5);
}

class MultiReader : public testing::Test {
 protected:
  MultiReader() {
    reader_.Create(1, [this](ChannelRecord& record, int index) {
      queue_.Post({index, record});
      record.slow_read = true;
    });
  }
  bool WaitForCalls(int record, std::size_t count) {
    return WaitFor([&] { return calls_[record].size() >= count; });
  }

  test::Rig rig_{test::RigModule{.inputs = {test::Dc(1)}}};
  test::Client client_;
  std::map<int, std::vector<ChannelRecord>> calls_;
  ResultQueue<std::pair<int, ChannelRecord>> queue_{
      Delivery::kEvery, [this](const auto& call) { calls_[call.first].push_back(call.second); }};
  CThreadDataportmulti reader_{client_};
};

TEST_F(MultiReader, SlowChannelsHaveTheirOwnTimeBase) {
  Publisher fast("fast", 10'000), slow("slow", 3.3f);
  reader_.EnableSlow();
  ASSERT_TRUE(reader_.SetChannel(client_.WaitForChannel("fast")));
  ASSERT_EQ(reader_.AddChannel(client_.WaitForChannel("slow")), 0);
  EXPECT_EQ(reader_.AddChannel(77), CThreadDataportmulti::kNoSuchChannel);
  reader_.SyncTime(reader_.Record(0).channel, StartRule::kSecond);
  reader_.Resume();

  fast.Append(Count(0, 30'000));
  ASSERT_TRUE(WaitForCalls(0, 30));
  for (int i = 0; i < 30; ++i) ASSERT_TRUE(calls_[0][i].buffer == Count(i * 1000, 1000)) << i;
  EXPECT_TRUE(calls_[1].empty()) << "its time base was never due";

  slow.Append(Count(0, 7));
  ASSERT_TRUE(WaitForCalls(1, 2));
  EXPECT_EQ(calls_[1][0].block_time_s, 0) << "not read before the handler asks for it";
  EXPECT_EQ(calls_[1][1].block_time_s, 2);
  EXPECT_EQ(calls_[1][1].buffer, Count(3, 4));
  EXPECT_EQ(calls_[0].size(), 30);
  EXPECT_TRUE(calls_[2].empty());

  reader_.SetStep(0.26);
  EXPECT_EQ(reader_.Record(0).buffer.size(), 3000);
  reader_.SetStep(20);
  EXPECT_EQ(reader_.Record(0).buffer.size(), 125'000);
}

TEST_F(MultiReader, PassesOverTheTimeBeforeAChannelThatBeginsLate) {
  constexpr double kDayS = 86'400;
  Publisher late("late", 1000);
  const int channel = client_.WaitForChannel("late");
  ASSERT_TRUE(reader_.SetChannel(channel));
  reader_.SyncTime(channel, StartRule::kTenth);
  reader_.Resume();

  late.PutData(0, kDayS, Count(0, 1000));
  ASSERT_TRUE(WaitFor([&] { return !calls_[0].empty() && calls_[0].back().block_time_s > kDayS - 0.5; }));
  EXPECT_EQ(calls_[0].back().result, 0);
  EXPECT_LT(calls_[0].size(), 5000);
}

TEST_F(MultiReader, GoesOnAfterABreakWhenItsChannelsTimeIsSetBack) {
  for (const float rate_hz : {1000.0f, 0.05f}) {
    Publisher sensor("sensor", rate_hz);
    const int channel = client_.WaitForChannel("sensor");
    reader_.EnableSlow();
    ASSERT_TRUE(reader_.SetChannel(channel));
    reader_.SyncTime(channel, StartRule::kTenth);
    reader_.Resume();
    const std::vector<ChannelRecord>& calls = calls_[0];
    sensor.PutData(0, 50'000, Count(0, 100));
    ASSERT_TRUE(WaitFor([&] { return !calls.empty() && calls.back().block_time_s > 49'900; }));
    test::RunEventsFor(std::chrono::milliseconds(1500));
    const std::size_t before = calls.size();
    test::RunEventsFor(std::chrono::milliseconds(1500));
    EXPECT_EQ(calls.size(), before) << "no sample comes twice";

    double end_s = 1;
    EXPECT_TRUE(WaitFor([&] {
      sensor.PutData(0, end_s += 10 / rate_hz, Count(0, 10));
      return calls.size() > before + 2;
    }));
    EXPECT_EQ(calls[before].result, dataport::ReadCode::kHasNan);
    EXPECT_LT(calls[before].block_time_s, 49'000);
    EXPECT_EQ(calls[before + 1].result, 0);
    reader_.Pause();
    calls_.clear();
  }
}

TEST_F(MultiReader, BeginsAnewAfterABreakAtANewTimeZeroHoweverSoonThatComes) {
  ASSERT_TRUE(reader_.SetChannel(0));
  reader_.SyncTime(0, StartRule::kTenth);
  reader_.Resume();
  ASSERT_TRUE(WaitForCalls(0, 1));
  client_.StartAnew();
  const std::vector<ChannelRecord>& calls = calls_[0];
  ASSERT_TRUE(WaitForCalls(0, calls.size() + 1));
  const auto last_before = std::ranges::adjacent_find(calls, std::greater(), &ChannelRecord::block_time_s);
  ASSERT_NE(last_before, calls.end()) << "it waited until the old time came again";
  EXPECT_LT(last_before[1].block_time_s, 0.5);
  EXPECT_EQ(last_before[1].result, dataport::ReadCode::kHasNan);
}

TEST_F(MultiReader, LosesNoBlockWhileAPublisherWritesItsPastAnew) {
  Publisher steady("steady", 1000), rewritten("rewritten", 1000);
  std::vector<int> results;
  reader_.Create(1, [&](const ChannelRecord& record, int index) {
    if (index == 0 && record.block_time_s == 0.1) rewritten.PutData(0, 0.05, Count(0, 50));
    if (index == 1) results.push_back(record.result);
  });
  reader_.SetChannel(client_.WaitForChannel("steady"));
  reader_.AddChannel(client_.WaitForChannel("rewritten"));
  reader_.SetTime(0.1);
  for (Publisher* publisher : {&steady, &rewritten}) publisher->Append(Count(0, 1000));
  for (const int record : {0, 1}) client_.WaitUntil(reader_.Record(record).channel, 1);
  reader_.Resume();

  ASSERT_TRUE(WaitFor([&] { return client_.CurrentTime(reader_.Record(1).channel) < 1; }));
  test::RunEventsFor(std::chrono::milliseconds(200));
  rewritten.PutData(0, 1, Count(50, 950));
  client_.WaitUntil(reader_.Record(1).channel, 1);
  EXPECT_TRUE(WaitFor([&] { return reader_.Record(0).block_time_s == 1; }));
  reader_.Stop();
  EXPECT_EQ(results, std::vector<int>(10));
}

TEST_F(MultiReader, RecordsSurviveChangesOfTheList) {
  auto leaving = std::make_unique<Publisher>("leaving", 1000);
  Publisher staying("staying", 1000), slow("slow", 50);
  reader_.SetChannel(client_.WaitForChannel("leaving"));
  reader_.AddChannel(client_.WaitForChannel("staying"));
  reader_.AddChannel(client_.WaitForChannel("slow"));

  leaving.reset();
  client_.WaitForNoChannel("leaving");
  reader_.ResolveChannels();
  reader_.SetTime(0.1);
  reader_.Resume();
  staying.Append(Count(0, 100));

  ASSERT_TRUE(WaitForCalls(1, 1));
  EXPECT_EQ(calls_[1][0].buffer, Count(0, 100));
  EXPECT_FALSE(reader_.Record(0).valid);
  EXPECT_FALSE(reader_.Record(2).enabled) << "slow, and there is no second time base";
  EXPECT_EQ(calls_.size(), 1);
}

TEST_F(MultiReader, CountsInTheListByWhichItsChannelsWereChosen) {
  std::optional<Publisher> first(std::in_place, "first", 1000);
  Publisher chosen("chosen", 1000);
  const int index = client_.WaitForChannel("chosen");
  reader_.CountIn(ChannelList::Read(client_));
  Publisher next("next", 1000);
  first.reset();
  ASSERT_TRUE(WaitFor([&] { return client_.FindChannelByName("next") == index; }));

  ASSERT_TRUE(reader_.SetChannel(index));
  reader_.SetTime(0.1);
  reader_.Resume();
  chosen.Append(Count(0, 100));
  next.Append(Count(5000, 100));
  ASSERT_TRUE(WaitForCalls(0, 1));
  EXPECT_EQ(calls_[0][0].buffer, Count(0, 100));
}

TEST_F(MultiReader, HandsOutNoOtherChannelsSamplesBeforeItIsToldThatTheListHasShifted) {
  auto leaving = std::make_unique<Publisher>("leaving", 1000);
  Publisher staying("staying", 1000), last("last", 1000);
  reader_.SetChannel(client_.WaitForChannel("leaving"));
  reader_.AddChannel(client_.WaitForChannel("staying"));

  leaving.reset();
  client_.WaitForNoChannel("leaving");
  reader_.SetTime(0.1);
  reader_.Resume();
  staying.Append(Count(0, 100));
  last.Append(Count(5000, 100));

  ASSERT_TRUE(WaitForCalls(1, 1));
  EXPECT_EQ(calls_[1][0].buffer, Count(0, 100));
  EXPECT_TRUE(calls_[0].empty());
}

}  // namespace
}  // namespace qelora::frame
