#include "formats/time_code.h"

#include <algorithm>
#include <array>

namespace qelora::formats {
namespace {

constexpr std::uint8_t kCrcPolynomial = 0x31;
constexpr std::uint8_t kCrcInitial = 227;
constexpr int kNibbleMask = 0xF;
constexpr int kFlagMask = 3;

// The fields of a packet, by their first byte.
constexpr std::size_t kTimeByte = 1;
constexpr std::size_t kValueByte = 5;
constexpr std::size_t kFlagsByte = 8;
constexpr std::size_t kCrcByte = 9;

using PacketBytes = std::array<std::uint8_t, kTimeCodePacketWords / 2>;

constexpr std::array<std::uint8_t, 256> kCrcTable = [] {
  std::array<std::uint8_t, 256> table{};
  for (std::size_t byte = 0; byte < table.size(); ++byte) {
    auto crc = static_cast<std::uint8_t>(byte);
    for (int bit = 0; bit < 8; ++bit) {
      crc = static_cast<std::uint8_t>((crc & 0x80) != 0 ? (crc << 1) ^ kCrcPolynomial : crc << 1);
    }
    table[byte] = crc;
  }
  return table;
}();

std::int32_t LoadSigned(std::span<const std::uint8_t> bytes) {
  std::int32_t value = (bytes.back() & 0x80) != 0 ? -1 : 0;
  for (std::size_t i = bytes.size(); i-- > 0;) value = value << 8 | bytes[i];
  return value;
}

void StoreSigned(std::int32_t value, std::span<std::uint8_t> bytes) {
  for (std::uint8_t& byte : bytes) {
    byte = static_cast<std::uint8_t>(value);
    value >>= 8;
  }
}

std::uint8_t PacketCrc(const PacketBytes& bytes) {
  return TimeCodeCrc8(std::span(bytes).first(kCrcByte), kCrcInitial);
}

/// The check byte of a serial string covers the time and the header widened to four bytes.
std::uint8_t StringCrc(std::int32_t time_s, std::uint8_t header) {
  std::array<std::uint8_t, 8> checked{0, 0, 0, 0, header};
  StoreSigned(time_s, std::span(checked).first(4));
  return TimeCodeCrc8(checked, kCrcInitial);
}

std::size_t CountLeadingClearBits(std::span<const std::int32_t> words) {
  return std::ranges::find_if(words, [](std::int32_t word) { return (word & 1) != 0; }) - words.begin();
}

/// Takes a number off the front of `words`, lowest bit first.
std::optional<std::uint32_t> TakeBits(std::span<const std::int32_t>& words, std::size_t count) {
  if (words.size() < count) return std::nullopt;
  std::uint32_t value = 0;
  for (std::size_t bit = 0; bit < count; ++bit) value |= static_cast<std::uint32_t>(words[bit] & 1) << bit;
  words = words.subspan(count);
  return value;
}

std::optional<TimeCodePacket> PacketAt(std::span<const std::int32_t> words) {
  if ((words[0] & kNibbleMask) != kTimeCodeKind) return std::nullopt;
  PacketBytes bytes;
  for (std::size_t i = 0; i < bytes.size(); ++i) {
    bytes[i] = static_cast<std::uint8_t>((words[2 * i] & kNibbleMask) | (words[2 * i + 1] & kNibbleMask) << 4);
  }
  if (PacketCrc(bytes) != bytes[kCrcByte]) return std::nullopt;
  const int flags = bytes[kFlagsByte];
  return TimeCodePacket{.time_s = LoadSigned(std::span(bytes).subspan(kTimeByte, 4)),
                        .value = LoadSigned(std::span(bytes).subspan(kValueByte, 3)),
                        .first_flag = flags & kFlagMask,
                        .second_flag = flags >> 2 & kFlagMask,
                        .third_flag = flags >> 4 & kFlagMask};
}

}  // namespace

std::uint8_t TimeCodeCrc8(std::span<const std::uint8_t> bytes, std::uint8_t initial) {
  std::uint8_t crc = initial;
  for (const std::uint8_t byte : bytes) crc = kCrcTable[crc ^ byte];
  return crc;
}

std::optional<FoundTimeCode> DecodeTimeCodePacket(std::span<const std::int32_t> words) {
  for (std::size_t index = 0; index + kTimeCodePacketWords <= words.size(); ++index) {
    if (const auto packet = PacketAt(words.subspan(index))) return FoundTimeCode{index, *packet};
  }
  return std::nullopt;
}

void EncodeTimeCodePacket(const TimeCodePacket& packet, std::span<std::int32_t, kTimeCodePacketWords> words) {
  PacketBytes bytes{kTimeCodeKind};
  StoreSigned(packet.time_s, std::span(bytes).subspan(kTimeByte, 4));
  StoreSigned(packet.value, std::span(bytes).subspan(kValueByte, 3));
  bytes[kFlagsByte] = static_cast<std::uint8_t>(
      (packet.first_flag & kFlagMask) | (packet.second_flag & kFlagMask) << 2 | (packet.third_flag & kFlagMask) << 4);
  bytes[kCrcByte] = PacketCrc(bytes);
  for (std::size_t i = 0; i < words.size(); ++i) {
    words[i] = (words[i] & ~0xFF) | (bytes[i / 2] >> (i % 2 * 4) & kNibbleMask);
  }
  words[0] |= kTimeCodeStartBit;
}

TimeCodeBitsResult EncodeTimeCodeBits(std::span<std::int32_t> words, std::int32_t time_s, int first_nibble,
                                      int second_nibble) {
  if (words.size() < kTimeCodeStringWords) return TimeCodeBitsResult::kTooFewWords;

  const auto header = static_cast<std::uint8_t>((second_nibble & kNibbleMask) << 4 | (first_nibble & kNibbleMask));

  std::uint64_t bits = 1;  // The stop bit; the start bit ends up lowest.
  bits = bits << 8 | StringCrc(time_s, header);
  bits = bits << 8 | header;
  bits = bits << 32 | static_cast<std::uint32_t>(time_s);
  bits = bits << 1 | 1;
  for (std::int32_t& word : words) {
    word = (word & ~1) | static_cast<std::int32_t>(bits & 1);
    bits >>= 1;
  }
  return time_s < 0 ? TimeCodeBitsResult::kNegativeTime : TimeCodeBitsResult::kWritten;
}

TimeTelegram DecodeTimeTelegram(std::span<const std::int32_t> words) {
  using enum TelegramResult;
  constexpr std::size_t kLeastZeros = 50;
  if (words.size() < kTimeCodeStringWords + kLeastZeros) return {words.empty() ? kNoWords : kTooFewWords};
  const std::size_t start = CountLeadingClearBits(words);
  if (start == words.size()) return {kNoStartBit};

  words = words.subspan(start + 1);
  const auto time_s = TakeBits(words, 32);
  if (!time_s) return {kEndsInTime};
  const auto header = TakeBits(words, 8);
  if (!header) return {kEndsInHeader};
  const auto check = TakeBits(words, 8);
  if (!check) return {kEndsInCheckByte};
  if (*check != StringCrc(static_cast<std::int32_t>(*time_s), *header)) return {kBadCheckByte};
  if (TakeBits(words, 1) != 1u) return {kNoStopBit};
  if (start + CountLeadingClearBits(words) < kLeastZeros) return {words.empty() ? kEndsAtStopBit : kTooFewZeros};
  return {kFound, start, *time_s, static_cast<int>(*header & kNibbleMask), static_cast<int>(*header >> 4)};
}

}  // namespace qelora::formats
