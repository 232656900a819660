#pragma once

// The messages of the network archive. See docs/formats/archive-protocol.md.

#include <netinet/in.h>

#include <QByteArray>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <variant>
#include <vector>

#include "viewer/recbrowse/data/signal_descriptor.h"

namespace qelora::recbrowse {

inline constexpr std::uint16_t kArchivePort = 1802;
inline constexpr int kLongestMessageBytes = 16 << 20;
inline constexpr int kMostArchiveSamples = 10'000'000;

enum class ArchiveCode : std::uint32_t {
  ARCH_PROBE = 0,
  ARCH_REQ_INFO = 0x20bbbb02,
  ARCH_REQ_DATA = 0x30bbbb03,
  ARCH_PROXY = 0x50bbbb05,
  ARCH_REP_INFO = 0x20aaaa02,
  ARCH_REP_PARAMS = 0x30aaaa03,
  ARCH_REP_DATA = 0x40aaaa04,
};

struct ArchiveSignalRecord {
  char channel_name[200];
  std::int64_t start_time;
  double duration_s;
  double frq_hz;
  double scale;
  double dc;
  float gain;
  float abs_volt;
  float frh;
  float max_level;
  float sense;
  float ampl;
  float refer;
  float afch;
  char convert[40];
  std::uint32_t format_bits;
  std::uint32_t reserved;
  double aver_time_s;
};
static_assert(sizeof(ArchiveSignalRecord) == 328);
static_assert(offsetof(ArchiveSignalRecord, gain) == 240);
static_assert(offsetof(ArchiveSignalRecord, convert) == 272);
static_assert(offsetof(ArchiveSignalRecord, aver_time_s) == 320);

QByteArray ProbeMessage();
QByteArray InfoRequest(int server_index);
QByteArray DataRequest(const SignalDescriptor& request);
QByteArray WrapForProxy(const QByteArray& request, in_addr server);

struct InfoReply {
  std::uint32_t server_index = 0;
  /// Empty for "no list". Channels without a length or a rate are left out.
  std::optional<std::vector<SignalDescriptor>> channels;
};

struct ParamsReply {
  std::int64_t count = 0;                  ///< 0 or less: there is no data.
  std::optional<SignalDescriptor> signal;  ///< Empty for a record that has no rate, or numbers that are not finite.
};

struct DataReply {
  std::vector<float> samples;
};

/// The stream announces a message that is too long to hold, and cannot go on.
struct OversizedReply {};

using Reply = std::variant<InfoReply, ParamsReply, DataReply, OversizedReply>;

/// Cuts what a connection delivers into replies. Unknown and short messages are passed over.
class ReplyStream {
 public:
  void Append(QByteArrayView bytes) { buffer_.append(bytes); }
  /// Empty until a whole one is there.
  std::optional<Reply> Next();

 private:
  QByteArray buffer_;
};

}  // namespace qelora::recbrowse
