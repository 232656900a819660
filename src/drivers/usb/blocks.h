#pragma once

#include <array>
#include <cstdint>
#include <span>

/// What travels through the pipes: blocks of 512 bytes, at full speed perhaps cut into packets.
namespace qelora::drivers::usb {

inline constexpr std::size_t kBlockBytes = 512;
using Block = std::array<std::uint8_t, kBlockBytes>;

inline constexpr int kMostAdcBlockWords = 252;
inline constexpr int kMostDacBlockWords = 256;

struct AdcBlock {
  std::array<std::int16_t, kMostAdcBlockWords> words;
  std::uint64_t number;
};
using DacBlock = std::array<std::int16_t, kMostDacBlockWords>;
static_assert(sizeof(AdcBlock) == kBlockBytes && sizeof(DacBlock) == kBlockBytes);

inline constexpr std::size_t kPacketBytes = 64;
inline constexpr int kPacketsPerBlock = 9;
inline constexpr std::size_t kFramedBytes = kPacketsPerBlock * kPacketBytes;

/// A packet's place in its block, if it is sound.
int PacketIndex(std::span<const std::uint8_t> packet);

/// Turns blocks into the bytes of a pipe, and back. Unless it is `framed` those are the same.
class Framing {
 public:
  explicit Framing(bool framed) : framed_(framed) {}

  std::size_t BytesPerBlock() const { return framed_ ? kFramedBytes : kBlockBytes; }
  /// Whether a block has begun and not ended.
  bool IsInBlock() const { return next_index_ != 0; }
  /// How many bytes to read for the next block to end there: of a block that has not begun, only the first packet.
  std::size_t BytesToRead() const;
  /// Fills the first `BytesPerBlock` bytes.
  void Pack(const Block& block, std::span<std::uint8_t> bytes);
  /// Takes bytes off the front until they complete a block. Null when they run out first. A block with a packet that
  /// is missing, or that is another's, is dropped.
  const Block* Unpack(std::span<const std::uint8_t>& bytes);

 private:
  bool TakePacket(std::span<const std::uint8_t> bytes);

  bool framed_;
  std::uint16_t sequence_ = 0;
  int next_index_ = 0;
  Block block_{};
};

}  // namespace qelora::drivers::usb
