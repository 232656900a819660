// The list of channels and the times of their samples.

#include "gateways/mbbridge/publisher.h"
#include "scenario.h"

namespace qelora::mbbridge {
namespace {

ChannelRecord NamedRecord(const char* name, int node, int base_register = 0, float rate_hz = 10) {
  ChannelRecord record{.board_serial = 1, .node = node, .base_register = base_register, .rate_hz = rate_hz};
  std::strcpy(record.name, name);
  return record;
}

TEST(ChannelList, EachSavedRecordStandsForOnePresentChannelAndTakesItsValues) {
  const QString path = test::ScratchPath("list");
  const std::vector before{NamedRecord("away", 9), NamedRecord("twin", 3), NamedRecord("no rate", 4, 0, NAN)};
  ASSERT_TRUE(WriteChannelList(path, MergeChannelList({}, before)));
  const std::vector present{NamedRecord("twin", 3, 0, 50), NamedRecord("twin", 3, 38), NamedRecord("new", 2)};

  QStringList list;
  for (const auto& [record, source] : MergeChannelList(ReadChannelList(path), present)) {
    list << QString("%1 %2 %3 Hz ").arg(record.position).arg(record.name).arg(record.rate_hz) +
                (record.is_present ? QString::number(source.value()) : "absent");
  }
  EXPECT_THAT(list, testing::ElementsAre("0 new 10 Hz 2", "1 twin 50 Hz 0", "2 twin 10 Hz 1", "3 away 10 Hz absent"));
  EXPECT_EQ(test::ReadFile(path).at(472), 0);
  EXPECT_TRUE(ReadChannelList(test::WriteFile(path, test::ReadFile(path).first(477))).empty());
}

TEST(BatchTimer, StartsAtTheServersTimeAndThenFollowsIt) {
  const struct {
    double now_s;
    bool follows;
    std::size_t samples;
    double end_s;
  } cases[] = {{100.5, true, 10, 100.1}, {101.5, true, 11, 100.11}, {98.5, true, 9, 100.09},
               {107, true, 510, 112.1},  {93, true, 10, 93.1},      {107, false, 10, 100.1}};
  for (const auto& [now_s, follows, samples, end_s] : cases) {
    BatchTimer timer(100, follows);
    SampleBatch batch{0, std::vector<float>(10, 2), {}};
    EXPECT_EQ(timer.Place(batch, {1000, 100.003}), 100);
    EXPECT_EQ(batch.samples.size(), 10u);
    EXPECT_NEAR(timer.Place(batch, {1000, now_s}).value(), end_s, 1e-9) << now_s;
    EXPECT_EQ(batch.samples, std::vector<float>(samples, 2)) << now_s;
  }
}

TEST(BatchTimer, ABatchThatCoversSecondsNeitherGainsNorLosesSamples) {
  for (const auto& [rate_hz, samples] : {std::pair(0.1f, 1), {0.5f, 1}, {100, 300}}) {
    BatchTimer timer(rate_hz, true);
    for (double now_s = 100; now_s < 200; now_s += samples / double{rate_hz}) {
      SampleBatch batch{0, std::vector<float>(samples), {}};
      EXPECT_NEAR(timer.Place(batch, {1000, now_s}).value(), now_s, 1e-5) << rate_hz;
      EXPECT_EQ(std::ssize(batch.samples), samples) << rate_hz;
    }
  }
}

TEST(BatchTimer, WaitsForAServerWhoseTimeZeroIsStillToCome) {
  BatchTimer timer(100, true);
  for (const double now_s : {-4.0, -0.1, 0.1}) {
    SampleBatch batch{0, std::vector<float>(10), {}};
    EXPECT_EQ(timer.Place(batch, {1000, now_s}), now_s < 0 ? std::nullopt : std::optional(now_s));
  }
}

TEST(BatchTimer, AMarkMovesTheTimeUnlessItIsBeforeTimeZeroAndLostSamplesLeaveAGap) {
  BatchTimer timer(100, false);
  const auto place = [&](std::int64_t lost, std::optional<SampleBatch::Mark> mark) {
    SampleBatch batch{lost, std::vector<float>(10), mark};
    return timer.Place(batch, {1000.5, 7}).value();
  };
  EXPECT_NEAR(place(0, SampleBatch::Mark{1003, 4}), 2.55, 1e-9);
  EXPECT_NEAR(place(0, SampleBatch::Mark{999, 4}), 2.65, 1e-9);
  EXPECT_NEAR(place(100, {}), 3.75, 1e-9);
}

TEST(BatchTimer, FollowsTheServersClockAlsoAfterAMark) {
  BatchTimer timer(100, true);
  SampleBatch marked{0, std::vector<float>(10), SampleBatch::Mark{1003, 4}};
  EXPECT_NEAR(timer.Place(marked, {1000.5, 4}).value(), 2.55, 1e-9);
  SampleBatch next{0, std::vector<float>(10), {}};
  EXPECT_NEAR(timer.Place(next, {1000.5, 4}).value(), 2.66, 1e-9);
}

TEST(Publisher, DoesNotRepublishWhatTheServerCannotTake) {
  const test::Rig rig({.inputs = {test::Dc(1)}});
  test::Client client;
  std::vector<LiveChannel> live;
  for (int node = 0; node < 280; ++node) {
    live.push_back({NamedRecord("c", node), {0, node}, true, std::make_shared<SampleRing>()});
    live.back().record.reference = NAN;
  }
  ChannelExchange exchange;
  exchange.SetLive(live);
  dataport::CDataportCtrl port;
  Publisher publisher(&port, exchange, {});
  publisher.PushSensorData();
  EXPECT_EQ(client.QuanChan(), 271);

  // A republication would drop these.
  for (int cycle = 1; cycle <= 3; ++cycle) {
    for (const LiveChannel& channel : live) std::ignore = channel.ring->Append(std::array{float(cycle)});
    publisher.PushSensorData();
  }
  EXPECT_TRUE(test::WaitFor([&] {
    std::array<float, 3> newest{};
    return client.GetData(270, 0, client.CurrentTime(270), newest) == 0 && newest == std::array{1.f, 2.f, 3.f};
  }));
}

}  // namespace
}  // namespace qelora::mbbridge
