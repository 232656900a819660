#pragma once

// Time codes that a module with a time source embeds in the low byte of its 32-bit sample words.

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

namespace qelora::formats {

/// Sample words that carry one packet, a nibble each.
inline constexpr std::size_t kTimeCodePacketWords = 20;

/// Sample words that carry one encoded time string, a bit each.
inline constexpr std::size_t kTimeCodeStringWords = 50;

/// What one packet says.
struct TimeCodePacket {
  std::int32_t time_s = 0;  ///< Seconds since 1970.
  std::int32_t value = 0;   ///< Signed, 24 bits.
  int first_flag = 0;       ///< Each flag has two bits.
  int second_flag = 0;
  int third_flag = 0;

  bool operator==(const TimeCodePacket&) const = default;
};

/// A packet and the index of its first word.
struct FoundTimeCode {
  std::size_t index = 0;
  TimeCodePacket packet;
};

/// CRC-8 with the polynomial 0x31, most significant bit first, without a final XOR.
std::uint8_t TimeCodeCrc8(std::span<const std::uint8_t> bytes, std::uint8_t initial);

/// The low nibble of a packet's first word.
inline constexpr std::int32_t kTimeCodeKind = 1;

/// The bit of a sample word that marks the first word of a packet.
inline constexpr std::int32_t kTimeCodeStartBit = 0x40;

/// Whether a packet starts at this sample word.
constexpr bool IsTimeCodeStart(std::int32_t word) {
  return (word & kTimeCodeStartBit) != 0;
}

/// Whether the word has both the start bit and the kind of a packet's first one. That is a single comparison: on random
/// bits, a branch for each would often be mispredicted.
constexpr bool HasTimeCodeHead(std::int32_t word) {
  constexpr std::int32_t kNibble = 0xF;
  return (word & (kTimeCodeStartBit | kNibble)) == (kTimeCodeStartBit | kTimeCodeKind);
}

/// The first whole packet in `words` whose kind and checksum are right. The start bit is not required.
std::optional<FoundTimeCode> DecodeTimeCodePacket(std::span<const std::int32_t> words);

/// Puts a packet and its start bit into the low bytes of `words`, as a module does.
void EncodeTimeCodePacket(const TimeCodePacket& packet, std::span<std::int32_t, kTimeCodePacketWords> words);

/// How `EncodeTimeCodeBits` went.
enum class TimeCodeBitsResult {
  kWritten = 0,
  kTooFewWords = -1,   ///< Nothing was written.
  kNegativeTime = -2,  ///< Written all the same.
};

/// Writes a time as a serial string into the lowest bits of `words`, the form in which signal files carry it: start
/// bit, 32 bits of time, a header byte of the two nibbles, a check byte, stop bit. The lowest bits of further words
/// are cleared.
TimeCodeBitsResult EncodeTimeCodeBits(std::span<std::int32_t> words, std::int32_t time_s, int first_nibble,
                                      int second_nibble);

/// How `DecodeTimeTelegram` went.
enum class TelegramResult {
  kFound = 0,
  kNoWords = -1,
  kTooFewWords = -2,
  kNoStartBit = -3,
  kEndsInTime = -4,
  kEndsInHeader = -5,
  kEndsInCheckByte = -6,
  kBadCheckByte = -7,
  kNoStopBit = -8,
  kEndsAtStopBit = -9,
  kTooFewZeros = -10,
};

/// A serial time string among samples. Only `result` has a meaning unless it is kFound.
struct TimeTelegram {
  TelegramResult result = TelegramResult::kFound;
  std::size_t index = 0;  ///< Of the start bit.
  std::uint32_t time_s = 0;
  int first_nibble = 0;
  int second_nibble = 0;
};

/// Reads the string of `EncodeTimeCodeBits` that starts at the first set lowest bit of at least 100 words. It counts
/// only with 50 clear bits around it, before and after together.
TimeTelegram DecodeTimeTelegram(std::span<const std::int32_t> words);

}  // namespace qelora::formats
