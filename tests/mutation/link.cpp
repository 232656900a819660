// What comes over the network data link, and its programs' settings.

#include <cmath>

#include "mutation/reader.h"
#include "net/common/stream.h"
#include "net/netfetch/feed.h"
#include "net/netfetch/settings.h"
#include "net/netpublish/settings.h"
#include "platform/program.h"

namespace qelora::test {
namespace {

QByteArray LinkStream() {
  const QByteArray description = net::EncodeDescription({{}, "lab", {{"tone", "mV", "rack", 25'000, 1, 1, 1, 1}}});
  QByteArray samples;
  net::EncodeSamples({0, 1, {}, std::vector<float>(20, 1)}, samples);
  return description + net::EncodeStatus(std::vector<net::ChannelStatus>(1)) + samples +
         net::MessagePacker().Pack(samples).toByteArray() + samples;
}

bool ReceiveLinkStream(const QByteArray& bytes) {
  net::MessageFramer framer;
  const std::span<char> room = framer.Room();
  framer.Filled(std::ranges::copy(bytes.left(std::ssize(room)), room.begin()).out - room.begin());
  net::MessagePacker packer;
  netfetch::Feed feed;
  std::vector<net::ChannelDescription> described;
  std::vector<float> samples;
  int blocks = 0;
  while (const auto message = framer.Next()) {
    const QByteArrayView raw = packer.Unpack(*message).value_or("");
    if (const auto description = net::DecodeDescription(raw); description && feed.Channels().empty()) {
      described = description->channels;
    } else if (const auto block = net::DecodeSamples(raw, samples)) {
      blocks += feed.Put(*block, block->server_start.InSeconds()) == 0;
    }
    if (const auto statuses = net::DecodeStatus(raw)) feed.Describe(described, *statuses);
  }
  for (const auto& channel : feed.Channels()) EXPECT_TRUE(std::isfinite(channel->Take(samples).value_or(0)));
  return blocks >= 3;
}

constexpr Reader kLinkReaders[] = {
    {"DataLink", LinkStream, ReceiveLinkStream, 1000},
    {"SenderAnnouncement",
     [] {
       return net::EncodeAnnouncement({25'000, 4, "lab"});
     },
     [](const QByteArray& bytes) { return net::DecodeAnnouncement(bytes).has_value(); }},
    {"DetectorRequest", net::DetectorRequest, [](const QByteArray& bytes) { return net::IsDetectorRequest(bytes); }},
    {"NetpublishSettings",
     [] { return platform::ProgramName().toUtf8().leftJustified(299, '\0').leftJustified(732, '\1'); },
     [](const QByteArray& bytes) { return netpublish::ParseSettings(bytes).has_value(); }},
    {"NetfetchSettings",
     [] {
       return netfetch::WriteBlock({0x0100000A, 0x0200000A});
     },
     [](const QByteArray& bytes) { return !netfetch::ReadBlock(bytes).empty(); }},
};
INSTANTIATE_TEST_SUITE_P(Link, Mutants, testing::ValuesIn(kLinkReaders), testing::PrintToStringParamName());

}  // namespace
}  // namespace qelora::test
