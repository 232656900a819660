#include "recording/common/wave_file.h"

#include <algorithm>
#include <cstring>

#include "platform/bytes.h"

namespace qelora::recording {
namespace {

constexpr std::uint16_t kPlainSamples = 1;
constexpr int kMostChannels = 8;
constexpr std::uint32_t kHighestRateHz = 768'000;

struct ChunkHead {
  char name[4];
  std::uint32_t bytes;
};

struct FormatChunk {
  std::uint16_t coding;
  std::uint16_t channels;
  std::uint32_t rate_hz;
  std::uint32_t bytes_per_second;
  std::uint16_t frame_bytes;
  std::uint16_t bits;
};

struct FileHead {
  ChunkHead riff;
  char kind[4];
};

struct Header {
  FileHead file;
  ChunkHead format_head;
  FormatChunk format;
  ChunkHead data_head;
};
static_assert(sizeof(Header) == 44);
static_assert(offsetof(Header, format) == 20);

template <typename Layout>
std::optional<Layout> Peek(QByteArrayView bytes) {
  if (bytes.size() < qsizetype{sizeof(Layout)}) return std::nullopt;
  return platform::FromBytes<Layout>(bytes);
}

bool Is(const char (&name)[4], const char* text) {
  return std::memcmp(name, text, sizeof name) == 0;
}

std::optional<Wave> Decode(const FormatChunk& format, QByteArrayView data) {
  if (format.coding != kPlainSamples || format.channels == 0 || format.channels > kMostChannels ||
      format.rate_hz == 0 || format.rate_hz > kHighestRateHz) {
    return std::nullopt;
  }
  Wave wave{{static_cast<int>(format.rate_hz), format.channels}, {}};
  if (format.bits == 16) {
    wave.samples = platform::VectorFromBytes<std::int16_t>(data);
  } else if (format.bits == 8) {
    for (const unsigned char byte : data) wave.samples.push_back(static_cast<std::int16_t>((byte - 128) * 256));
  } else {
    return std::nullopt;
  }
  return wave;
}

}  // namespace

QByteArray WaveHeader(platform::SoundFormat format, std::uint32_t data_bytes) {
  const auto channels = static_cast<std::uint16_t>(format.channels);
  const auto rate_hz = static_cast<std::uint32_t>(format.rate_hz);
  const auto frame_bytes = static_cast<std::uint16_t>(channels * sizeof(std::int16_t));
  constexpr std::uint32_t kAfterRiffHead = sizeof(Header) - sizeof(ChunkHead);
  const Header header{
      .file = {{{'R', 'I', 'F', 'F'}, kAfterRiffHead + data_bytes}, {'W', 'A', 'V', 'E'}},
      .format_head = {{'f', 'm', 't', ' '}, sizeof(FormatChunk)},
      .format = {kPlainSamples, channels, rate_hz, rate_hz * frame_bytes, frame_bytes, 16},
      .data_head = {{'d', 'a', 't', 'a'}, data_bytes},
  };
  return platform::BytesOf(header).toByteArray();
}

std::optional<Wave> ParseWave(QByteArrayView bytes) {
  const std::optional<FileHead> file = Peek<FileHead>(bytes);
  if (!file || !Is(file->riff.name, "RIFF") || !Is(file->kind, "WAVE")) return std::nullopt;
  bytes = bytes.sliced(sizeof(FileHead));
  std::optional<FormatChunk> format;
  while (const std::optional<ChunkHead> head = Peek<ChunkHead>(bytes)) {
    bytes = bytes.sliced(sizeof(ChunkHead));
    const QByteArrayView body = bytes.first(std::min<qsizetype>(head->bytes, bytes.size()));
    if (Is(head->name, "fmt ")) format = Peek<FormatChunk>(body);
    if (Is(head->name, "data") && format) return Decode(*format, body);
    bytes = bytes.sliced(std::min(body.size() + body.size() % 2, bytes.size()));  // Chunks begin at even offsets.
  }
  return std::nullopt;
}

}  // namespace qelora::recording
