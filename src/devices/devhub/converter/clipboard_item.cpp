#include "devices/devhub/converter/clipboard_item.h"

#include <algorithm>
#include <cmath>

#include "platform/bytes.h"
#include "platform/text.h"

namespace qelora::devhub::converter {
namespace {

struct ClipboardItem {
  std::uint8_t enabled = 0;
  std::uint8_t reserved_1 = 0;
  char16_t name[65] = {};
  char16_t units[65] = {};
  std::uint8_t reserved_262[2] = {};
  float sense = 0;
  float reference = 0;
  float shift = 0;
  float amplify = 0;
  std::uint8_t differential = 0;
  std::uint8_t reserved_281[3] = {};
  std::int32_t icp = 0;
};
static_assert(sizeof(ClipboardItem) == 288 && offsetof(ClipboardItem, units) == 132);
static_assert(offsetof(ClipboardItem, sense) == 264 && offsetof(ClipboardItem, icp) == 284);

bool IsTerminated(std::span<const char16_t> text) {
  return std::ranges::find(text, u'\0') != text.end();
}

}  // namespace

QByteArray EncodeClipboardItem(const channel::clipboard& record) {
  const Description& description = record.description;
  ClipboardItem item{.enabled = record.enabled,
                     .sense = description.sense,
                     .reference = description.reference,
                     .shift = description.shift,
                     .amplify = description.amplify,
                     .differential = record.differential,
                     .icp = record.icp};
  platform::WriteField(item.name, description.name);
  platform::WriteField(item.units, description.units);
  return platform::BytesOf(item).toByteArray();
}

std::optional<channel::clipboard> DecodeClipboardItem(QByteArrayView bytes) {
  const auto item = platform::FromBytes<ClipboardItem>(bytes);
  const float numbers[] = {item.sense, item.reference, item.shift, item.amplify};
  if (bytes.size() != sizeof item || !IsTerminated(item.name) || !IsTerminated(item.units) ||
      !std::ranges::all_of(numbers, [](float number) { return std::isfinite(number); })) {
    return std::nullopt;
  }
  return channel::clipboard{item.enabled != 0,
                            {platform::ReadField(item.name), platform::ReadField(item.units), item.sense,
                             item.reference, item.shift, item.amplify},
                            item.differential != 0,
                            item.icp};
}

}  // namespace qelora::devhub::converter
