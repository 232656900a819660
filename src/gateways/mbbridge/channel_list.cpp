#include "gateways/mbbridge/channel_list.h"

#include <QCryptographicHash>
#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <set>
#include <tuple>

#include "platform/bytes.h"
#include "platform/files.h"
#include "platform/text.h"

namespace qelora::mbbridge {
namespace {

constexpr qint64 kMostChannelListBytes = 10'000 * sizeof(ChannelRecord);

bool IsSameChannel(const ChannelRecord& first, const ChannelRecord& second) {
  return first.board_serial == second.board_serial && first.node == second.node &&
         std::strncmp(first.name, second.name, sizeof first.name) == 0;
}

/// By what tells the channel from others, so that no list needs to be kept for it.
int IdentityOf(const ChannelRecord& record) {
  QCryptographicHash hash(QCryptographicHash::Md5);
  hash.addData(
      platform::BytesOf(std::array{static_cast<std::int32_t>(record.board_serial), record.node, record.base_register}));
  hash.addData(platform::BytesOf(record.name));
  return platform::FromBytes<int>(hash.result()) & std::numeric_limits<int>::max();
}

}  // namespace

bool ChannelRecord::operator==(const ChannelRecord& other) const {
  return platform::BytesOf(*this) == platform::BytesOf(other);
}

bool IsUsableRate(float rate_hz) {
  return std::isfinite(rate_hz) && rate_hz > 0;
}

std::vector<ListedChannel> MergeChannelList(std::span<const ChannelRecord> saved,
                                            std::span<const ChannelRecord> present) {
  std::vector<ListedChannel> list;
  for (const ChannelRecord& record : saved) list.push_back({record, std::nullopt});
  for (std::size_t index = 0; index < present.size(); ++index) {
    const auto place = std::ranges::find_if(list, [&](const ListedChannel& listed) {
      return !listed.source && IsSameChannel(listed.record, present[index]);
    });
    (place != list.end() ? *place : list.emplace_back()) = ListedChannel{present[index], index};
  }
  std::ranges::stable_sort(list, {}, [](const ListedChannel& listed) {
    return std::tuple(listed.record.board_serial, listed.record.node, listed.record.base_register);
  });
  std::set<int> identities;
  for (int position = 0; ListedChannel & listed : list) {
    listed.record.position = position++;
    listed.record.is_present = listed.source.has_value();
    listed.id = IdentityOf(listed.record);
    while (!identities.insert(listed.id).second) listed.id = (listed.id + 1) & std::numeric_limits<int>::max();
  }
  return list;
}

std::vector<ChannelRecord> ReadChannelList(const QString& path) {
  const QByteArray bytes = platform::ReadWholeFile(path, kMostChannelListBytes).value_or(QByteArray());
  if (bytes.size() % sizeof(ChannelRecord) != 0) return {};
  std::vector<ChannelRecord> records = platform::VectorFromBytes<ChannelRecord>(bytes);
  std::erase_if(records, [](const ChannelRecord& record) { return !IsUsableRate(record.rate_hz); });
  for (ChannelRecord& record : records) {
    platform::TerminateField(record.name);
    platform::TerminateField(record.unit);
    platform::TerminateField(record.group);
    record.is_present = 0;
  }
  return records;
}

bool WriteChannelList(const QString& path, std::span<const ListedChannel> list) {
  QByteArray bytes;
  for (const ListedChannel& listed : list) {
    bytes.append(platform::BytesOf(listed.record).first(offsetof(ChannelRecord, is_present)));
    bytes.append(sizeof(ChannelRecord) - offsetof(ChannelRecord, is_present), '\0');
  }
  return platform::ReplaceFile(path, bytes);
}

}  // namespace qelora::mbbridge
