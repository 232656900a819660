#include "formats/compressor.h"

#define ZLIB_CONST
#include <libdeflate.h>
#include <zlib.h>

#include <array>
#include <cstring>
#include <limits>
#include <new>

namespace qelora::formats {
namespace {

static_assert(Compressor::kOk == Z_OK && Compressor::kBadData == Z_DATA_ERROR);

constexpr qsizetype kLongestBlock = std::numeric_limits<int>::max();

using Window = std::array<Bytef, 16384>;

/// Packs about as small as zlib's default level does.
constexpr int kPackingLevel = 6;

template <auto Free>
struct FreeWith {
  void operator()(auto* tool) const { Free(tool); }
};

template <auto Free, typename Tool>
std::unique_ptr<Tool, FreeWith<Free>> Owned(Tool* tool) {
  if (!tool) throw std::bad_alloc();
  return std::unique_ptr<Tool, FreeWith<Free>>(tool);
}

/// Unpacks `block` into `out` and counts its bytes in `size`. Without `out` it only counts.
int Inflate(QByteArrayView block, char* out, int& size) {
  z_stream stream{};
  stream.next_in = reinterpret_cast<const Bytef*>(block.data());
  stream.avail_in = static_cast<uInt>(block.size());
  int result = inflateInit(&stream);
  Window window;
  size = 0;
  while (result == Z_OK) {
    stream.next_out = window.data();
    stream.avail_out = window.size();
    result = inflate(&stream, Z_NO_FLUSH);
    if (stream.total_out > kLongestBlock) {
      result = Z_DATA_ERROR;
      break;
    }
    if (out) std::memcpy(out + size, window.data(), stream.total_out - size);
    size = static_cast<int>(stream.total_out);
  }
  inflateEnd(&stream);
  if (result == Z_STREAM_END) return Z_OK;
  // With a whole window to write to, a lack of room can only be a lack of input.
  return result == Z_NEED_DICT || result == Z_BUF_ERROR ? Z_DATA_ERROR : result;
}

}  // namespace

int NullCompressor::compress(void* dst, int* dst_len, const void* src, int src_len) const {
  if (dst == src) return kOk;
  if (src_len > 0) std::memcpy(dst, src, src_len);
  *dst_len = src_len;
  return kOk;
}

int NullCompressor::uncompress(void* dst, int* dst_len, const void* src, int src_len) const {
  return compress(dst, dst_len, src, src_len);
}

int ZipCompressor::compress(void* dst, int* dst_len, const void* src, int src_len) const {
  if (src_len < 0) return kBadData;
  const auto packer = Owned<libdeflate_free_compressor>(libdeflate_alloc_compressor(kPackingLevel));
  QByteArray block(static_cast<qsizetype>(libdeflate_zlib_compress_bound(packer.get(), src_len)), Qt::Uninitialized);
  const std::size_t size = libdeflate_zlib_compress(packer.get(), src, src_len, block.data(), block.size());
  if (size > kLongestBlock) return kBadData;
  const int capacity = std::exchange(*dst_len, static_cast<int>(size));
  if (std::cmp_less(capacity, size)) return kTooSmall;
  std::memcpy(dst, block.constData(), size);
  return kOk;
}

int ZipCompressor::uncompress(void* dst, int* dst_len, const void* src, int src_len) const {
  if (src_len < 0) return kBadData;
  const QByteArrayView block(static_cast<const char*>(src), src_len);
  int size = 0;
  if (const int result = Inflate(block, nullptr, size); result != Z_OK) return result;
  if (std::exchange(*dst_len, size) < size) return kTooSmall;
  if (dst == src) return Inflate(block.toByteArray(), static_cast<char*>(dst), size);
  return Inflate(block, static_cast<char*>(dst), size);
}

std::optional<qsizetype> ZipCompressor::UncompressWithin(std::span<char> room, QByteArrayView block) {
  const auto unpacker = Owned<libdeflate_free_decompressor>(libdeflate_alloc_decompressor());
  std::size_t size = 0;
  const libdeflate_result result =
      libdeflate_zlib_decompress(unpacker.get(), block.data(), block.size(), room.data(), room.size(), &size);
  return result == LIBDEFLATE_SUCCESS ? std::optional<qsizetype>(size) : std::nullopt;
}

ZipPacker::ZipPacker() : stream_(std::make_unique<z_stream>()) {
  if (deflateInit(stream_.get(), Z_DEFAULT_COMPRESSION) != Z_OK) throw std::bad_alloc();
}

ZipPacker::~ZipPacker() {
  deflateEnd(stream_.get());
}

void ZipPacker::Add(QByteArrayView piece) {
  Deflate(piece, Z_NO_FLUSH);
}

QByteArray ZipPacker::Finish() {
  Deflate({}, Z_FINISH);
  return std::move(block_);
}

void ZipPacker::Deflate(QByteArrayView piece, int flush) {
  stream_->next_in = reinterpret_cast<const Bytef*>(piece.data());
  stream_->avail_in = static_cast<uInt>(piece.size());
  Window window;
  do {
    stream_->next_out = window.data();
    stream_->avail_out = window.size();
    deflate(stream_.get(), flush);  // Cannot fail on a sound stream that has room.
    block_.append(reinterpret_cast<const char*>(window.data()), window.size() - stream_->avail_out);
  } while (stream_->avail_out == 0);
}

}  // namespace qelora::formats
