#pragma once

// The messages of the network data link, without sockets. See docs/formats/data-link.md.

#include <QByteArray>
#include <QString>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace qelora::net {

inline constexpr std::uint16_t kLinkPort = 1801;
inline constexpr int kMostChannels = 200;
inline constexpr int kMostSamples = 50'000;
inline constexpr int kLongestMessage = 200'040;
/// A description without its texts.
inline constexpr int kLongestChannelTable = 52'028;

enum MessageType : std::uint32_t {
  NETMSG_ZIP_REQUEST = 0xABABABAB,  ///< from the receiver; from the sender the same word is `NETMSG_DATA`
  NETMSG_HELLO = 0x12345678,
  NETMSG_CHANNELS = 0x56565656,
  NETMSG_CHANNELS_RAW = 0x65656565,
  NETMSG_STATUS = 0x47474747,
  NETMSG_STATUS_RAW = 0x74747474,
  NETMSG_DATA = 0xABABABAB,
  NETMSG_DATA_RAW = 0xBABABABA,
  NETMSG_OLD_VERSION = 0x55555555,
  NETMSG_OLD_VERSION_2 = 0xAAAAAAAA,
};

struct NetMsgHeader {
  std::int32_t length = 0;  ///< with this head
  MessageType type{};
};
static_assert(sizeof(NetMsgHeader) == 8);

struct ZipRequest {
  NetMsgHeader head{12, NETMSG_ZIP_REQUEST};
  std::int32_t reserved = 0;
};
static_assert(sizeof(ZipRequest) == 12);

#pragma pack(push, 4)
struct TimeStamp {
  std::int64_t seconds = 0;  ///< since 1970, UTC
  std::uint16_t milliseconds = 0;
  std::int16_t minutes_west = 0;
  std::int16_t daylight_saving = 0;
  std::int16_t padding = 0;

  static TimeStamp FromSeconds(double seconds);
  double InSeconds() const { return static_cast<double>(seconds) + milliseconds / 1000.0; }
};
#pragma pack(pop)
static_assert(sizeof(TimeStamp) == 16);

struct ChannelDescription {
  QString name;
  QString unit;
  QString group;
  float rate_hz = 0;
  float sensitivity = 0;
  float max_level = 0;
  float min_level = 0;
  float reference = 0;

  bool operator==(const ChannelDescription&) const = default;
};

struct Description {
  TimeStamp time;
  QString sender;
  std::vector<ChannelDescription> channels;
};

struct ChannelStatus {
  std::int32_t status = 0;  ///< 0 to 99
  std::int32_t id = 0;

  bool operator==(const ChannelStatus&) const = default;
};

struct SampleBlock {
  int channel = 0;        ///< its place in the last description
  double end_time_s = 0;  ///< in the time of the sender's server
  TimeStamp server_start;
  std::span<const float> samples;
};

/// What a sender answers to a search.
struct SenderAnnouncement {
  float rate_hz = 1;
  int channels = 0;
  QString description;
};

// These make the raw forms. Texts that are too long for their fields lose whole characters.
QByteArray EncodeDescription(const Description& description);
QByteArray EncodeStatus(std::span<const ChannelStatus> channels);
/// Reuses the memory of `message`.
void EncodeSamples(const SampleBlock& block, QByteArray& message);
QByteArray EncodeAnnouncement(const SenderAnnouncement& announcement);
QByteArray DetectorRequest();

// These take a whole raw message, and are empty when a count, a length, a number or a time in it cannot be right.
std::optional<Description> DecodeDescription(QByteArrayView message);
std::optional<std::vector<ChannelStatus>> DecodeStatus(QByteArrayView message);
/// The block's samples lie in `storage`.
std::optional<SampleBlock> DecodeSamples(QByteArrayView message, std::vector<float>& storage);
std::optional<SenderAnnouncement> DecodeAnnouncement(QByteArrayView datagram);
bool IsDetectorRequest(QByteArrayView datagram);

}  // namespace qelora::net
