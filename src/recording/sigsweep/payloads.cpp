#include "recording/sigsweep/payloads.h"

#include <functional>
#include <vector>

#include "formats/compressor.h"
#include "platform/bytes.h"

namespace qelora::sigsweep {
namespace {

constexpr std::int64_t kPieceBytes = 1 << 18;

/// `read` gives the next piece of the payload from an offset on, and an empty one when it fails.
std::optional<Block> PackPieces(std::int64_t size, const std::function<QByteArrayView(std::int64_t)>& read,
                                const std::stop_token& stop) {
  if (size > kLongestPayloadBytes) return std::nullopt;
  formats::ZipPacker packer;
  for (std::int64_t done = 0; done < size;) {
    const QByteArrayView piece = read(done);
    if (piece.empty() || stop.stop_requested()) return std::nullopt;
    packer.Add(piece);
    done += piece.size();
  }
  return Block{packer.Finish(), size};
}

}  // namespace

Block PackBytes(QByteArrayView bytes) {
  formats::ZipPacker packer;
  packer.Add(bytes);
  return {packer.Finish(), bytes.size()};
}

std::optional<Block> PackFile(QFile& file, std::stop_token stop) {
  const std::int64_t size = file.size();
  QByteArray piece;
  const auto read = [&](std::int64_t offset) {
    piece = file.read(std::min(kPieceBytes, size - offset));
    return QByteArrayView(piece);
  };
  return PackPieces(size, read, stop);
}

std::optional<Block> PackSamples(formats::SampleFile& samples, std::stop_token stop) {
  constexpr std::int64_t kSampleBytes = sizeof(float);
  std::vector<float> buffer(kPieceBytes / kSampleBytes);
  const auto read = [&](std::int64_t offset) { return platform::BytesOf(samples.Read(offset / kSampleBytes, buffer)); };
  return PackPieces(samples.Count() * kSampleBytes, read, stop);
}

}  // namespace qelora::sigsweep
