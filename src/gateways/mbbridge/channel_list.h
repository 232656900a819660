#pragma once

// The published channels, and mbbridge.cfg, which keeps their places while their sensors are away.

#include <QString>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace qelora::mbbridge {

inline constexpr char kChannelListName[] = "mbbridge.cfg";

struct ChannelRecord {
  std::int32_t position = 0;
  std::uint32_t board_serial = 0;
  std::int32_t node = 0;
  std::int32_t base_register = 0;
  char name[32] = {};
  char unit[8] = {};
  char group[400] = {};
  float rate_hz = 0;
  float min_level = 0;
  float max_level = 0;
  float reference = 0;
  std::uint8_t is_present = 0;
  std::uint8_t padding[3] = {};

  /// Byte for byte, so that a NaN equals itself.
  bool operator==(const ChannelRecord& other) const;
};
static_assert(sizeof(ChannelRecord) == 476 && offsetof(ChannelRecord, rate_hz) == 456);

bool IsUsableRate(float rate_hz);

struct ListedChannel {
  ChannelRecord record;
  std::optional<std::size_t> source;  ///< Its index among the present channels.
  int id = 0;                         ///< Its own, whatever other channels there are, and the same in the next run.
};

/// The present channels, and the saved ones that none of them stands for, by board, node and register.
std::vector<ListedChannel> MergeChannelList(std::span<const ChannelRecord> saved,
                                            std::span<const ChannelRecord> present);

/// None when the file is missing or is no whole number of records. A record without a usable rate is left out.
std::vector<ChannelRecord> ReadChannelList(const QString& path);
[[nodiscard]] bool WriteChannelList(const QString& path, std::span<const ListedChannel> list);

}  // namespace qelora::mbbridge
