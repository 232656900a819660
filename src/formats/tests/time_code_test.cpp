#include "formats/time_code.h"

#include <gtest/gtest.h>

#include <array>
#include <string>
#include <vector>

namespace qelora::formats {
namespace {

// Worked out bit by bit in Python.
constexpr std::array<std::uint8_t, 10> kBytes = {0x01, 0x00, 0xf1, 0x53, 0x65, 0xfe, 0xff, 0xff, 0x39, 0x2e};
constexpr TimeCodePacket kPacket{1'700'000'000, -2, 1, 2, 3};
constexpr std::int32_t kSample = -0x12345600;

void Append(std::vector<std::int32_t>& words, const std::array<std::uint8_t, 10>& bytes) {
  for (const std::uint8_t byte : bytes) words.insert(words.end(), {kSample | (byte & 0xF), kSample | byte >> 4});
}

TEST(TimeCode, DecodesTheFirstWholePacketOfTheRightKindAndChecksum) {
  auto damaged = kBytes;
  damaged[3] ^= 4;
  auto other_kind = kBytes;
  other_kind[0] = 2;
  other_kind[9] = TimeCodeCrc8(std::span(other_kind).first(9), 227);
  std::vector<std::int32_t> words(3, kSample);
  for (const auto& bytes : {damaged, other_kind, kBytes, kBytes}) Append(words, bytes);

  const auto found = DecodeTimeCodePacket(words);
  ASSERT_TRUE(found);
  EXPECT_EQ(found->index, 43u);
  EXPECT_EQ(found->packet, kPacket);
  EXPECT_TRUE(DecodeTimeCodePacket(std::span(words).first(63)));
  EXPECT_FALSE(DecodeTimeCodePacket(std::span(words).first(62)));
}

TEST(TimeCode, EncodesAPacketIntoTheLowBytesOnly) {
  std::vector<std::int32_t> expected;
  Append(expected, kBytes);
  expected[0] |= 0x40;
  std::vector<std::int32_t> words(kTimeCodePacketWords, kSample | 0xFF);
  EncodeTimeCodePacket(kPacket, std::span(words).first<kTimeCodePacketWords>());
  EXPECT_EQ(words, expected);
}

TEST(TimeCode, WritesTheSerialStringIntoTheLowestBits) {
  std::vector<std::int32_t> words(100, -1);
  EXPECT_EQ(EncodeTimeCodeBits(std::span(words).first(49), 1, 1, 3), TimeCodeBitsResult::kTooFewWords);
  EXPECT_EQ(words, std::vector<std::int32_t>(100, -1));

  EXPECT_EQ(EncodeTimeCodeBits(words, 1'700'000'000, 1, 3), TimeCodeBitsResult::kWritten);
  std::string bits;
  for (const std::int32_t word : words) bits += word == -1 ? '1' : word == -2 ? '0' : '?';
  EXPECT_EQ(bits, "10000000010001111110010101010011010001100111010101" + std::string(50, '0'));

  EXPECT_EQ(EncodeTimeCodeBits(words, -1, 0, 0), TimeCodeBitsResult::kNegativeTime);
  EXPECT_EQ(words[32], -1);
}

TEST(TimeTelegram, IsFoundOnlyWholeAndAmongFiftyZeros) {
  const auto decode = [](std::size_t start, std::size_t size, std::optional<std::size_t> flipped = {}) {
    std::vector<std::int32_t> words(200, 0x7FFFFFFE);
    EncodeTimeCodeBits(std::span(words).subspan(start), 1'700'000'000, 3, 9);
    if (flipped) words[*flipped] ^= 1;
    return DecodeTimeTelegram(std::span(words).first(size));
  };
  const TimeTelegram telegram = decode(20, 100);
  EXPECT_EQ(std::tuple(telegram.result, telegram.index, telegram.time_s, telegram.first_nibble, telegram.second_nibble),
            std::tuple(TelegramResult::kFound, 20u, 1'700'000'000u, 3, 9));
  EXPECT_EQ(decode(20, 99).result, TelegramResult::kTooFewWords);
  EXPECT_EQ(decode(100, 100).result, TelegramResult::kNoStartBit);
  EXPECT_EQ(decode(70, 100).result, TelegramResult::kEndsInTime);
  EXPECT_EQ(decode(20, 100, 62).result, TelegramResult::kBadCheckByte);
  EXPECT_EQ(decode(20, 100, 69).result, TelegramResult::kNoStopBit);
  EXPECT_EQ(decode(20, 100, 99).result, TelegramResult::kTooFewZeros);
}

}  // namespace
}  // namespace qelora::formats
