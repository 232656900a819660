#include "drivers/usb/blocks.h"

#include <algorithm>
#include <cstring>

namespace qelora::drivers::usb {
namespace {

constexpr std::size_t kPayloadBytes = 60;
constexpr std::uint16_t kIndexMask = 0x0F0F;

struct Packet {
  std::uint8_t payload[kPayloadBytes];
  std::uint16_t sequence;
  std::uint16_t masked_index;
};
static_assert(sizeof(Packet) == kPacketBytes);

Packet ReadPacket(std::span<const std::uint8_t> bytes) {
  Packet packet;
  std::memcpy(&packet, bytes.data(), sizeof packet);
  return packet;
}

std::size_t PayloadBytes(int index) {
  return std::min(kPayloadBytes, kBlockBytes - index * kPayloadBytes);
}

}  // namespace

int PacketIndex(std::span<const std::uint8_t> packet) {
  return ReadPacket(packet).masked_index ^ kIndexMask;
}

std::size_t Framing::BytesToRead() const {
  if (!framed_) return kBlockBytes;
  return IsInBlock() ? (kPacketsPerBlock - next_index_) * kPacketBytes : kPacketBytes;
}

void Framing::Pack(const Block& block, std::span<std::uint8_t> bytes) {
  if (!framed_) {
    std::ranges::copy(block, bytes.begin());
    return;
  }
  ++sequence_;
  for (int index = 0; index < kPacketsPerBlock; ++index) {
    Packet packet{{}, sequence_, static_cast<std::uint16_t>(index ^ kIndexMask)};
    std::copy_n(&block[index * kPayloadBytes], PayloadBytes(index), packet.payload);
    std::memcpy(&bytes[index * kPacketBytes], &packet, sizeof packet);
  }
}

const Block* Framing::Unpack(std::span<const std::uint8_t>& bytes) {
  const std::size_t unit = framed_ ? kPacketBytes : kBlockBytes;
  while (bytes.size() >= unit) {
    const auto piece = bytes.first(unit);
    bytes = bytes.subspan(unit);
    if (!framed_) std::ranges::copy(piece, block_.begin());
    if (!framed_ || TakePacket(piece)) return &block_;
  }
  return nullptr;
}

bool Framing::TakePacket(std::span<const std::uint8_t> bytes) {
  const Packet packet = ReadPacket(bytes);
  const int index = packet.masked_index ^ kIndexMask;
  if (index == 0) {
    sequence_ = packet.sequence;
  } else if (index != next_index_ || packet.sequence != sequence_) {
    next_index_ = 0;
    return false;
  }
  std::copy_n(packet.payload, PayloadBytes(index), &block_[index * kPayloadBytes]);
  next_index_ = (index + 1) % kPacketsPerBlock;
  return next_index_ == 0;
}

}  // namespace qelora::drivers::usb
