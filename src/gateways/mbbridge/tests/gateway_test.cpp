// An Ethernet gateway in a network of its own.

#include <sys/resource.h>

#include <QDir>
#include <numbers>

#include "gateways/mbbridge/link/discovery.h"
#include "scenario.h"
#include "support/network.h"

namespace qelora::mbbridge {
namespace {

using Role = test::GatewayPeer::Role;

/// Whether the samples are the gateway's sine of 20 samples a period, bit for bit.
bool IsGatewaySine(const std::vector<float>& samples) {
  for (int first = 0; first < 20; ++first) {
    const auto is_next = [phase = first](float sample) mutable {
      return sample == static_cast<float>(std::sin(2 * std::numbers::pi * 50 * (phase++ % 20) / 1000));
    };
    if (std::ranges::all_of(samples, is_next)) return true;
  }
  return false;
}

class Gateway : public testing::TestWithParam<Role> {};

TEST_P(Gateway, StreamsOnceItIsEnabledTakesWritesAndComesBackAfterACut) {
  if (!test::CanHaveOwnNetwork()) GTEST_SKIP() << test::kNoOwnNetwork;
  test::GatewayPeer gateway(GetParam(), 1, 1000);
  test::Client client;
  const test::SensorMapClient map;
  ASSERT_EQ(map.WaitForRow(test::GatewayPeer::kSerial), 26);
  formats::BoardRow& row = map->boards[26];
  EXPECT_STREQ(row.description, "vintoaw");
  EXPECT_EQ(row.serial_high, test::GatewayPeer::kSerialHigh);
  client.WaitSeconds(0, 1.2);
  EXPECT_EQ(gateway.Ask(GetParam() == Role::kListens ? "links" : "requests"), "0");

  row.enabled = 1;
  ASSERT_TRUE(test::WaitFor([&] { return gateway.Ask("requests") != "0"; }));
  gateway.RestartProbes();
  const int channel = WaitForSensor(client, "Gate (2)");
  const double from_s = client.CurrentTime(channel);
  EXPECT_EQ(map.WaitForRow(1), 0);

  gateway.Ask("lie");
  ASSERT_TRUE(map.Read(0));
  EXPECT_EQ(std::pair(map->value_bytes, map->description_bytes), std::pair(208, 860));
  Store<std::uint16_t>(map.Field("word 15"), 0xCAFE);
  ASSERT_TRUE(map.Write(0));
  EXPECT_EQ(gateway.Ask("writes"), "82:0100 99:feca commit");
  EXPECT_TRUE(IsGatewaySine(client.ReadAt(channel, from_s + 2, 2000)));

  gateway.Ask("usurp");
  client.WaitSeconds(0, 0.5);
  gateway.Ask("cut");
  client.WaitForNoChannel("Gate (2)");
  ASSERT_TRUE(test::WaitFor([&] { return gateway.Ask("links") == "2"; }));
  gateway.RestartProbes();
  EXPECT_TRUE(IsGatewaySine(client.ReadNext(WaitForSensor(client, "Gate (2)"), 1000)));
  EXPECT_EQ(row.enabled, 1);
  EXPECT_EQ(gateway.Ask("usurped"), "0");

  row.enabled = 0;
  client.WaitForNoChannel("Gate (2)");
}

INSTANTIATE_TEST_SUITE_P(, Gateway, testing::Values(Role::kListens, Role::kCalls),
                         [](const auto& info) { return info.param == Role::kListens ? "Listening" : "Calling"; });

/// One that takes connections. Its first sensor is about to be found.
struct EnabledGateway : test::GatewayPeer {
  EnabledGateway(int sensors, int rate_hz) : GatewayPeer(Role::kListens, sensors, rate_hz) {
    map->boards[map.WaitForRow(kSerial)].enabled = 1;
    if (!test::WaitFor([&] { return Ask("requests") != "0"; })) throw std::runtime_error("no connection");
    RestartProbes();
  }

  test::Client client;
  const test::SensorMapClient map;
};

TEST(JammedGateway, GoesOnWithAllItsSamplesInTheirPlaces) {
  if (!test::CanHaveOwnNetwork()) GTEST_SKIP() << test::kNoOwnNetwork;
  EnabledGateway gateway(1, 1000);
  test::Client& client = gateway.client;
  const int channel = WaitForSensor(client, "Gate (2)");
  const double from_s = client.WaitSeconds(channel, 1);
  gateway.Ask("jam 7");
  client.WaitSeconds(0, 5);
  EXPECT_LT(client.CurrentTime(channel), client.WorkingTime() - 3);
  EXPECT_TRUE(IsGatewaySine(client.ReadAt(channel, from_s + 15, 15'000)));
}

TEST(FastGateway, LosesNoneOfTheSamplesOfAPulseChannelAlsoInAJam) {
  if (!test::CanHaveOwnNetwork()) GTEST_SKIP() << test::kNoOwnNetwork;
  EnabledGateway gateway(2, 200'000);
  test::Client& client = gateway.client;
  // It comes before the other in the list, so finding it later would change that one's index.
  WaitForSensor(client, "Gate (2)", ChannelKind::kPulse);
  const int channel = WaitForSensor(client, "Gate (3)", ChannelKind::kPulse);
  gateway.Ask("jam 0.8");
  std::vector<float> samples;
  int last = 0;
  client.GetInfLast(channel, nullptr, nullptr, &last);
  while (samples.size() < 200'000) {
    int newest = 0;
    int size = 0;
    const auto has_next = [&] { return client.GetInfLast(channel, nullptr, nullptr, &newest) == 0 && newest != last; };
    if (!test::WaitFor(has_next)) break;
    ++last;
    // Behind its last pulse the table goes on at its begin.
    if (newest < last && client.GetInfIndex(channel, nullptr, &size, last) != 0) last = 0;
    client.GetInfIndex(channel, nullptr, &size, last);
    std::vector<float> pulse(size);
    client.GetPulse(channel, last, pulse);
    samples.insert(samples.end(), pulse.begin(), pulse.end());
  }
  EXPECT_TRUE(CountsUp(samples));
}

TEST(MuteGateway, IsProbedAsFastAsAnyInterfaceAndHeardAlsoWhenItIsSlow) {
  if (!test::CanHaveOwnNetwork()) GTEST_SKIP() << test::kNoOwnNetwork;
  EnabledGateway gateway(1, 1000);
  test::Client& client = gateway.client;
  gateway.Ask("mute");
  ASSERT_TRUE(test::WaitFor([&] { return gateway.Ask("ignored") != "0"; }));
  const int ignored = gateway.Ask("ignored").toInt();
  client.WaitSeconds(0, 6);
  EXPECT_GE(gateway.Ask("ignored").toInt() - ignored, 8);
  gateway.Ask("slow");
  gateway.Ask("cut");
  client.WaitForNoChannel("Gate (2)");
  gateway.RestartProbes();
  EXPECT_TRUE(IsGatewaySine(client.ReadNext(WaitForSensor(client, "Gate (2)"), 1000)));
}

TEST(GatewayFlood, FromOneHostCostsNobodyElseItsServiceAndLeavesNothingBehind) {
  if (!test::CanHaveOwnNetwork()) GTEST_SKIP() << test::kNoOwnNetwork;
  EnabledGateway gateway(1, 1000);
  test::Client& client = gateway.client;
  const test::SensorMapClient& map = gateway.map;
  map.WaitForRow(1);
  const int channel = WaitForSensor(client, "Gate (2)");
  const qint64 bridge = test::ProcessesInHome("mbbridge").at(0);
  const auto descriptors = [&] { return QDir(QString("/proc/%1/fd").arg(bridge)).count(); };
  const auto free_rows = [&] { return std::ranges::count(map->boards, 0u, &formats::BoardRow::serial); };
  const auto free_rows_before = free_rows();
  const auto descriptors_before = descriptors();
  const double megabytes_before = test::ResidentMegabytes(bridge);

  const double from_s = client.CurrentTime(channel);
  gateway.Ask("flood 5");
  client.WaitUntil(channel, from_s + 5);
  gateway.RestartProbes();
  EXPECT_TRUE(test::WaitFor([&] { return map->boards[0].serial == 2; })) << "a new board";
  EXPECT_TRUE(IsGatewaySine(client.ReadAt(channel, from_s + 5, 4000)));
  EXPECT_LT(test::ResidentMegabytes(bridge), megabytes_before + 10);
  gateway.Ask("second");
  EXPECT_TRUE(test::WaitFor([&] { return std::ranges::count(map->boards, 0x5678u, &formats::BoardRow::serial) == 1; },
                            std::chrono::seconds(20)))
      << "a new gateway";
  gateway.Ask("calm");
  EXPECT_TRUE(test::WaitFor([&] {
    return free_rows() == free_rows_before - 1 && descriptors() <= descriptors_before + 2;
  })) << free_rows()
      << " rows of " << free_rows_before << ", " << descriptors() << " descriptors after " << descriptors_before;

  rlimit limit{};
  ::prlimit(static_cast<pid_t>(bridge), RLIMIT_NOFILE, nullptr, &limit);
  limit.rlim_cur = descriptors();
  ASSERT_EQ(::prlimit(static_cast<pid_t>(bridge), RLIMIT_NOFILE, &limit, nullptr), 0);
  gateway.Ask("flood 0.5");
  client.WaitSeconds(0, 1);
  const double used_before_s = test::CpuSeconds(bridge);
  client.WaitSeconds(0, 3);
  EXPECT_LT(test::CpuSeconds(bridge) - used_before_s, 1) << "connections that nobody can accept";
}

TEST(Discovery, OnlyAWholeReplyWithAPortCounts) {
  const QByteArray reply = QByteArray::fromHex("51444350 0000 0014 000000ab 00001234 00000019 7f000001 1388 0000");
  EXPECT_EQ(ParseDiscoveryReply(reply).value().endpoint, (GatewayEndpoint{htonl(INADDR_LOOPBACK), 5000}));
  for (const QByteArray& bad : {reply.chopped(1), reply + '\0', QByteArray(reply).replace(24, 2, "\xFF\xFF"),
                                QByteArray(reply).replace(5, 1, "\1"), QByteArray(reply).replace(0, 1, "X")}) {
    EXPECT_FALSE(ParseDiscoveryReply(bad)) << bad.toHex().constData();
  }
}

}  // namespace
}  // namespace qelora::mbbridge
