#pragma once

// Packers for the payloads of network messages.

#include <QByteArray>
#include <QByteArrayView>
#include <memory>
#include <optional>
#include <span>

struct z_stream_s;

namespace qelora::formats {

/// Packs and unpacks whole blocks, and keeps no state between calls.
///
/// Both operations find the capacity of `dst` in `*dst_len` and leave the produced length there. `dst` may be `src`.
/// The result is one of the codes below or another negative code of zlib.
class Compressor {
 public:
  static constexpr int kOk = 0;
  static constexpr int kTooSmall = 0x2000;  ///< `*dst_len` is the size that is needed, and `dst` is untouched.
  static constexpr int kBadData = -3;       ///< Damaged, cut short, or a length that no int can hold.

  virtual ~Compressor() = default;
  [[nodiscard]] virtual int compress(void* dst, int* dst_len, const void* src, int src_len) const = 0;
  [[nodiscard]] virtual int uncompress(void* dst, int* dst_len, const void* src, int src_len) const = 0;
};

/// Passes a block through. `dst` must hold `src_len` bytes; in place not even the length changes.
class NullCompressor final : public Compressor {
 public:
  int compress(void* dst, int* dst_len, const void* src, int src_len) const override;
  int uncompress(void* dst, int* dst_len, const void* src, int src_len) const override;
};

/// The zlib format, packed about as small as zlib's default level does. `uncompress` with a capacity of 0 checks and
/// measures a block in constant memory, so that the caller can refuse a size before it makes room.
class ZipCompressor final : public Compressor {
 public:
  int compress(void* dst, int* dst_len, const void* src, int src_len) const override;
  int uncompress(void* dst, int* dst_len, const void* src, int src_len) const override;

  /// Unpacks in one pass, and returns the size. Empty, with `room` spoilt, when the block is damaged or does not fit;
  /// no work is spent on what lies beyond the room.
  static std::optional<qsizetype> UncompressWithin(std::span<char> room, QByteArrayView block);
};

/// Makes one block of `ZipCompressor` from a payload that comes in pieces. Throws `std::bad_alloc`.
class ZipPacker {
 public:
  ZipPacker();
  ~ZipPacker();

  /// A piece is shorter than 4 GB.
  void Add(QByteArrayView piece);

  /// The block. Nothing can be added after it.
  QByteArray Finish();

 private:
  void Deflate(QByteArrayView piece, int flush);

  std::unique_ptr<z_stream_s> stream_;
  QByteArray block_;
};

}  // namespace qelora::formats
