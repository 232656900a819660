#include "registration/autolog/conversion/time_code_strings.h"

#include <algorithm>
#include <array>

namespace qelora::autolog {
namespace {

constexpr std::int64_t kStringFrames = formats::kTimeCodeStringWords;
constexpr std::int64_t kPauseFrames = 50;

}  // namespace

void TimeCodeStrings::Add(std::int64_t frame, const formats::TimeCodePacket& packet) {
  if (frame < free_from_) return;
  free_from_ = frame + kStringFrames + kPauseFrames;
  std::array<std::int32_t, kStringFrames> words{};
  formats::EncodeTimeCodeBits(words, packet.time_s, packet.first_flag, packet.third_flag);
  String& string = strings_.emplace_back(frame, 0);
  for (std::size_t bit = 0; bit < words.size(); ++bit) string.bits |= static_cast<std::uint64_t>(words[bit]) << bit;
}

void TimeCodeStrings::Paint(std::int64_t first_frame, std::span<std::uint32_t> bits) {
  std::ranges::fill(bits, 0);
  const std::int64_t end = first_frame + std::ssize(bits);
  for (const String& string : strings_) {
    const std::int64_t string_end = std::min(string.frame + kStringFrames, end);
    for (std::int64_t frame = std::max(string.frame, first_frame); frame < string_end; ++frame) {
      bits[frame - first_frame] = string.bits >> (frame - string.frame) & 1;
    }
  }
  std::erase_if(strings_, [&](const String& string) { return string.frame + kStringFrames <= end; });
}

void TimeCodeStrings::BeginPart(std::int64_t frame) {
  for (String& string : strings_) string.frame -= frame;
  free_from_ -= frame;
}

}  // namespace qelora::autolog
