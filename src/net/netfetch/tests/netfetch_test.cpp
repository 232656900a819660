#include <gmock/gmock.h>
#include <QElapsedTimer>

#include "net/netfetch/backlog.h"
#include "net/netfetch/sender_table.h"
#include "server/shared/server_info.h"
#include "support/client/client.h"
#include "support/wait.h"

namespace qelora::netfetch {
namespace {

using testing::ElementsAre;

TEST(Addresses, ALoopIsFoundWhereverTheChainPassesThisComputer) {
  const std::pair<const char*, bool> chains[] = {{"lab ip:10.0.0.1(10.0.0.1);Kalda", true},
                                                 {"a(10.0.0.9);b(10.0.0.1)", true},
                                                 {"a(10.0.0.11);b(110.0.0.1);", false},
                                                 {"(10.0.0.1) is near", false}};
  for (const auto& [chain, loops] : chains)
    EXPECT_EQ(ContainsLocalAddress({"10.1.1.1", "10.0.0.1"}, chain), loops) << chain;
  EXPECT_EQ(GroupPrefix("lab(10.0.0.1)", ParseAddress("10.0.0.1")), "lab(10.0.0.1);");

  const QString long_name(109, 'n');
  EXPECT_EQ(ShortenChain(long_name + "(10.0.0.9);" + long_name + "(10.0.0.1);Kalda"),
            long_name + "(10.0.0.9);(10.0.0.1);Kalda");
}

TEST(Backlog, JoinsBlocksMarksGapsAndStaysWithinARing) {
  Backlog backlog;
  std::vector<float> block;
  backlog.Add(12, std::vector<float>{1, 2});
  backlog.Add(15, std::vector<float>{4, 9});
  backlog.Add(16, std::vector<float>{5, 6});
  EXPECT_EQ(backlog.Take(block), 16);
  EXPECT_THAT(block, ElementsAre(1, 2, testing::IsNan(), 4, 5, 6));

  EXPECT_TRUE(backlog.Add(200'016, std::vector<float>(200'000)));
  EXPECT_EQ(backlog.Take(block), 125'016);
  EXPECT_FALSE(backlog.Add(1'000'000'000'000, std::vector<float>{7}));
  EXPECT_EQ(backlog.Take(block), 1'000'000'000'000);
  EXPECT_THAT(block, ElementsAre(7));
}

TEST(Feed, HoldsItsSenderBackWhileASecondIsUnwrittenUnlessWritesFail) {
  Feed feed;
  feed.Describe({{"full", "g", "", 25'000}, {"other", "g", "", 25'000}}, {});
  const auto has_room = [&](int channel) { return feed.AwaitRoom(channel, {}, {}); };
  std::vector<float> block(12'500);
  feed.Put({0, 0.5, {}, block}, 0);
  EXPECT_TRUE(has_room(0));
  feed.Put({0, 1, {}, block}, 0);
  EXPECT_FALSE(has_room(0));
  EXPECT_TRUE(has_room(1));

  const auto channel = feed.Channels().front();
  channel->SetWriteCode(dataport::WriteCode::kNotListed);
  EXPECT_TRUE(has_room(0));
  channel->SetWriteCode(dataport::Code::kOk);
  const std::jthread publisher([&] { channel->Take(block); });
  EXPECT_TRUE(feed.AwaitRoom(0, std::chrono::minutes(1), {}));
}

TEST(Feed, AChannelThatIsPassedOnTakesNobodysPlaceFromAnotherComputer) {
  Feed feed;
  const auto describe = [&](const char* group) {
    feed.Describe({{"level", "mV", group, 10}}, std::vector<net::ChannelStatus>{{.id = 7}});
    return feed.Channels().front();
  };
  const auto channel = describe("lab(10.0.0.1);hall(10.0.0.8);Kalda 1");
  EXPECT_EQ(describe("lab(10.0.0.1);yard(10.0.0.8);Kalda 2"), channel);
  EXPECT_NE(describe("lab(10.0.0.1);hall(10.0.0.9);Kalda 1"), channel);
}

TEST(Feed, AnInputIsKnownByItsIdentityUnderANewNameTooAndAProgramsChannelByItsName) {
  Feed feed;
  struct Sent {
    const char* name;
    int id;
    server::ChannelKind kind = server::ChannelKind::kAdc;
  };
  const auto describe = [&](const std::vector<Sent>& list) {
    std::vector<net::ChannelDescription> descriptions;
    std::vector<net::ChannelStatus> statuses;
    for (const Sent& sent : list) {
      descriptions.push_back({.name = sent.name, .unit = "mV", .group = "", .rate_hz = 10});
      statuses.push_back({static_cast<int>(sent.kind), sent.id});
    }
    feed.Describe(descriptions, statuses);
    return feed.Channels();
  };
  // Inputs without names are called after their module's place, and a meter's channel after what it measures.
  constexpr auto kVirtual = server::ChannelKind::kVirtual;
  const FedChannels all = describe({{"Sig_1_1", 1}, {"Sig_2_1", 2}, {"Sig_3_1", 3}, {"RMS Sig_3_1", 9, kVirtual}});
  const FedChannels left = describe({{"Sig_1_1", 2}, {"Sig_2_1", 3}, {"RMS Sig_1_1", 9, kVirtual}});
  EXPECT_THAT(left, ElementsAre(all[1], all[2], testing::Ne(all[3])));

  const FedChannels twins = describe({{"a", 1}, {"b", 1}});
  EXPECT_THAT(describe({{"a", 1}, {"c", 1}}), ElementsAre(twins[0], testing::Ne(twins[1])));

  // A program that deletes or sorts its channels leaves the identities in their places.
  const FedChannels filters = describe({{"a", 0x100, kVirtual}, {"b", 0x101, kVirtual}, {"c", 0x102, kVirtual}});
  EXPECT_THAT(describe({{"b", 0x100, kVirtual}, {"c", 0x101, kVirtual}}), ElementsAre(filters[1], filters[2]));
  EXPECT_THAT(describe({{"c", 0x100, kVirtual}, {"b", 0x101, kVirtual}}), ElementsAre(filters[2], filters[1]));
  const FedChannels copied = describe({{"b", 0x100, kVirtual}, {"b", 0x101, kVirtual}});
  EXPECT_THAT(copied, ElementsAre(testing::Ne(filters[2]), filters[1]));
  EXPECT_THAT(describe({{"b", 0x200, kVirtual}}),
              ElementsAre(testing::AllOf(testing::Ne(copied[0]), testing::Ne(copied[1]))))
      << "of another copy of the program";
}

TEST(SenderTable, SortsByNumbersAndKeepsTheDemoSenderLast) {
  std::vector<Sender> senders;
  for (const char* address : {"10.0.0.5", "10.0.0.10", "9.0.0.200"}) {
    senders.push_back(std::make_shared<ServerConnectionInfo>(ParseAddress(address), [] {}));
  }
  SenderTable table(senders[0]->address);
  table.Refresh(senders);
  const auto sorted = [&](Qt::SortOrder order) {
    table.sort(SenderTable::kAddress, order);
    return Dotted(table.AddressAt(0)) + ' ' + Dotted(table.AddressAt(2));
  };
  EXPECT_EQ(sorted(Qt::AscendingOrder), "9.0.0.200 10.0.0.5");
  EXPECT_EQ(sorted(Qt::DescendingOrder), "10.0.0.10 10.0.0.5");
}

TEST(Publisher, AChannelKeepsItsRingWhenItsSenderDescribesAnotherBeforeIt) {
  test::Client client;
  const auto feed = std::make_shared<Feed>();
  Publisher publisher(0, [&] { return std::vector{feed}; });
  const auto describe = [&](const QStringList& names) {
    std::vector<net::ChannelDescription> channels;
    for (const QString& name : names) channels.push_back({.name = name, .unit = "g", .group = "", .rate_hz = 2.5});
    feed->Describe(channels, {});
    publisher.RebuildVirtualChannels();
  };
  describe({"kept"});
  // A second is two samples and a half.
  feed->Put({0, 0.8, {}, std::vector<float>{1, 2}}, 1);
  client.WaitUntil(client.WaitForChannel("kept"), 2);
  describe({"new", "kept"});
  feed->Put({1, 1.2, {}, std::vector<float>{3}}, 1);
  EXPECT_EQ(client.WaitForChannel("new"), 0);
  EXPECT_THAT(client.ReadAt(1, 2.4, 3), ElementsAre(1, 2, 3));
}

TEST(Publisher, ReadersHaveTimeToFollowABacklog) {
  test::Client client;
  const auto feed = std::make_shared<Feed>();
  Publisher publisher(0, [&] { return std::vector{feed}; });
  feed->Describe({{.name = "fast", .unit = "g", .group = "", .rate_hz = 200'000}}, {});
  publisher.RebuildVirtualChannels();
  const int channel = client.WaitForChannel("fast");
  QElapsedTimer timer;
  timer.start();
  feed->Put({0, 1, {}, std::vector<float>(200'000)}, 0);
  client.WaitUntil(channel, 1);
  EXPECT_GT(timer.elapsed(), 200);
}

TEST(Publisher, WhatWaitsWhenTimeZeroMovesIsNotWritten) {
  test::Client client;
  const auto feed = std::make_shared<Feed>();
  Publisher publisher(0, [&] { return std::vector{feed}; });
  feed->Describe({{.name = "moved", .unit = "g", .group = "", .rate_hz = 100}}, {});
  feed->Put({0, 500, {}, std::vector<float>(10)}, 0);
  client.PointAllInfo().start_time.seconds += 500;
  test::RunEventsFor(std::chrono::milliseconds(200));
  publisher.RebuildVirtualChannels();
  const int channel = client.WaitForChannel("moved");
  test::RunEventsFor(std::chrono::milliseconds(100));
  EXPECT_EQ(client.CurrentTime(channel), 0);
  feed->Put({0, 1, {}, std::vector<float>(10)}, 0);
  client.WaitUntil(channel, 1);
  EXPECT_EQ(client.CurrentTime(channel), 1);
}

TEST(Publisher, LooksAliveWithoutHoldingPlaybackUp) {
  const test::Client client;
  Publisher publisher(0, [] { return std::vector<std::shared_ptr<Feed>>(); });
  const auto& clients = client.PointAllInfo().ClientSlot;
  const auto slot = std::ranges::find_if(clients, [](const server::ClientSlotS& candidate) {
    return candidate.state == server::SlotState::kConnected && candidate.kind == server::ConnectKind::kPublisher;
  });
  ASSERT_NE(slot, clients.end());
  const int activity = slot->activity;
  EXPECT_TRUE(publisher.KeepAlive());
  EXPECT_GT(slot->activity, activity);
  EXPECT_EQ(slot->reading, 0);
}

}  // namespace
}  // namespace qelora::netfetch
