#include <gmock/gmock.h>

#include "platform/bytes.h"
#include "platform/network.h"
#include "viewer/recbrowse/archive/import_request.h"
#include "viewer/recbrowse/archive/network_data_module.h"
#include "viewer/recbrowse/archive/refinement.h"

namespace qelora::recbrowse {
namespace {

QByteArray Words(std::initializer_list<std::uint32_t> words) {
  return platform::BytesOf(words).toByteArray();
}

TEST(ArchiveProtocol, ARecordIsCutToItsFieldsAndComesBackAsItWent) {
  const std::tuple<const char*, std::uint32_t, const char*> formats[] = {
      {"f2", 0x920, "f2"}, {"", 0x810, "i"}, {"F4", 0x940, "f4"}, {"f0", 0x900, "f2"}};
  for (const auto& [format, bits, returned] : formats) {
    SignalDescriptor signal{.channel_name = QString(250, u'я'),
                            .convert = QString(45, 'g'),
                            .format = format,
                            .start_time = 77,
                            .duration_s = 2,
                            .gain = 3,
                            .averaging = 4,
                            .aver_time_s = 0.5};
    const QByteArray record = DataRequest(signal).sliced(24);
    EXPECT_EQ(platform::FromBytes<std::uint32_t>(record.sliced(312)), bits);

    // After a message without a length, which takes all that waits with it.
    ReplyStream stream;
    stream.Append(Words({0, 1, 2, 3}));
    EXPECT_FALSE(stream.Next());
    stream.Append(Words({20, 0x40aaaa04, 0, 2, 0}) + Words({16 + 2 * 328, 0x20aaaa02, 5, 1}) + record + record);
    const auto reply = std::get<InfoReply>(stream.Next().value());
    signal.channel_name.resize(199);
    signal.convert.resize(39);
    signal.format = returned;
    EXPECT_EQ(reply.server_index, 5);
    EXPECT_EQ(reply.channels, std::vector{signal});
  }
}

TEST(ArchiveServers, AreKnownByAddressAndProxy) {
  NetworkDataModule module;
  const std::pair<const char*, std::optional<int>> cases[] = {
      {"10.0.0.5", 0},       {" 10.0.0.5 cellar", 0}, {"10.0.0.5<10.0.0.1", 1}, {"10.0.0.5>10.0.0.1", 1},
      {"1.2.3<4.5.6.7", {}}, {"300.1.1.1", {}},       {"10.0.0.5<1.1.1", {}},   {"255.255.255.255", {}}};
  for (const auto& [text, index] : cases) EXPECT_EQ(module.AddServer(text), index) << text;

  std::vector<ArchiveServer> servers(11, module.ListServers().at(1));
  servers[4].was_asked = servers[7].was_asked = true;
  servers[4].channels.emplace_back();
  SaveServerList(servers);
  ASSERT_EQ(LoadServerList().size(), 10) << "without the one that had nothing to list";
  EXPECT_EQ(platform::ToString(LoadServerList()[0].proxy), "10.0.0.1");
}

TEST(ArchiveRefinement, NarrowsWidensOrMoves) {
  const SignalDescriptor raw{.start_time = 10'000, .duration_s = 1000, .frq_hz = 100};
  SignalDescriptor averaged = raw;
  averaged.averaging = 1;
  averaged.aver_time_s = 0.75;
  const auto refined = [&](const SignalDescriptor& shown, double from, double to) {
    const SignalDescriptor request = RefineRequest(shown, raw, from, to);
    return std::array<double, 4>{1.0 * request.start_time, request.duration_s, 1.0 * request.averaging,
                                 request.aver_time_s};
  };
  const auto is = [](std::array<double, 4> expected) {
    return testing::Pointwise(testing::DoubleNear(1e-6), expected);
  };
  EXPECT_THAT(refined(averaged, 0.5, 0.75), is({10'425, 400, 1, 0.08}));
  EXPECT_THAT(refined(averaged, 0, 0.0625), is({9981, 100.25, 0, 0}));
  EXPECT_THAT(refined(averaged, 0, 1), is({9833, 1333 + 2 / 3.0, 1, 1}));
  EXPECT_THAT(refined(raw, 0, 1), is({9500, 2000, 4, 0.02}));
  EXPECT_THAT(refined(raw, 0, 0.25), is({9625, 1000, 0, 0}));
  for (const auto& [count, nice] : {std::pair{7, 7}, {27, 25}, {1234, 1000}, {1500, 1500}, {1800, 2000}}) {
    EXPECT_EQ(NiceCount(count), nice);
  }
  averaged.channel_name = "Ось";
  EXPECT_EQ(ImportTitle(averaged), "Ось Среднее за 750мс");
}

TEST(ArchiveRefinement, TheRequestCoversWhatIsSelected) {
  for (const double duration_s : {0.8, 1.35, 60.0, 1000.0}) {
    for (const double interval_s : {0.0, 0.005, 0.0995}) {
      const SignalDescriptor shown{.start_time = 1'700'000'000,
                                   .duration_s = duration_s,
                                   .frq_hz = 1000,
                                   .averaging = 1,
                                   .aver_time_s = interval_s};
      for (const auto& [from, to] :
           {std::pair(0.0, 0.2), {0.0, 0.6}, {0.512, 0.52}, {0.45, 0.95}, {0.9, 1.0}, {0.0, 1.0}}) {
        const SignalDescriptor request = RefineRequest(shown, {.duration_s = 1e6}, from, to);
        const auto start_s = static_cast<double>(request.start_time - shown.start_time);
        SCOPED_TRACE(testing::Message() << from << " to " << to << " of " << duration_s << " s, every " << interval_s);
        EXPECT_LE(start_s, from * duration_s);
        EXPECT_GE(start_s + request.duration_s, to * duration_s - 1e-6);
      }
    }
  }
}

TEST(ArchiveRequest, TakesTypedIntervalsAndAtMostHalfAMillionPoints) {
  const std::pair<const char*, std::optional<double>> typed[] = {{"5мин", 300},   {" 1.5 С", 1.5}, {"2.5с", 2.5},
                                                                 {"2 мс", 0.002}, {"1мс", 1e-3},   {"1,5 ч", 5400},
                                                                 {"1,5.5 ч", {}}, {"5 минут", {}}, {"5", {}}};
  for (const auto& [text, time_s] : typed) EXPECT_EQ(ParseInterval(text), time_s) << text;
  EXPECT_EQ(ProposeInterval(StandardIntervals(), {.duration_s = 100, .frq_hz = 10}, 0), std::nullopt);
  EXPECT_EQ(ProposeInterval(StandardIntervals(), {.duration_s = 2e6}, 86400), std::nullopt);

  EXPECT_EQ(RequestRefusal({.duration_s = 500, .frq_hz = 1000}, false), "");
  EXPECT_NE(RequestRefusal({.duration_s = 501, .frq_hz = 1000}, false), "");
  EXPECT_EQ(RequestRefusal({.duration_s = 1e6, .averaging = 1, .aver_time_s = 2}, true), "");
  EXPECT_NE(RequestRefusal({.duration_s = 1e6, .aver_time_s = 2}, true), "") << "it averages nothing";
  EXPECT_TRUE(RequestRefusal({.duration_s = 1}, true).contains("для данного времени усреднения"));
}

}  // namespace
}  // namespace qelora::recbrowse
