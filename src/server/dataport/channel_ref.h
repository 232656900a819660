#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>
#include <span>

namespace qelora::dataport {

/// A channel as somebody has chosen it, wherever it stands in the list since. See `CDataportCtrl::Locate`.
struct ChannelRef {
  std::int32_t id = -1;     ///< It may have twins: a channel fetched back from another computer, for one.
  std::int32_t number = 0;  ///< The server's, which no other channel gets. 0 for a choice that was read from a file.
  std::int32_t newest = 0;  ///< The last number that the server had given when this was made.

  /// A numbered channel stays the same when its publisher gives it another identity.
  bool operator==(const ChannelRef& other) const { return number == other.number && (number != 0 || id == other.id); }
};

/// That a channel has left the list, and the last number that the server had given by then.
struct Departure {
  std::int32_t number = 0;
  std::int32_t newest = 0;
};

/// The entry that is meant, of a list whose entry i is `ref_of(i)`. The `departures` tell whoever was held up which
/// entries had come before the wanted channel left: they are its twins, and take nobody's place.
template <typename RefOf>
std::optional<int> Locate(ChannelRef wanted, int count, RefOf ref_of, std::span<const Departure> departures = {}) {
  std::int32_t newest_at_departure = 0;
  for (const Departure& left : departures) {
    if (left.number == wanted.number) newest_at_departure = std::max(newest_at_departure, left.newest);
  }
  // Whoever looked while the server changed its list may have seen the successor's number before the departure.
  if (wanted.number != 0 && newest_at_departure != 0) wanted.newest = newest_at_departure;
  std::optional<int> successor;
  std::int32_t successor_number = 0;
  for (int index = 0; index < count; ++index) {
    const ChannelRef listed = ref_of(index);
    if (wanted.number != 0 && listed.number == wanted.number) return index;
    if (listed.id != wanted.id || listed.number <= wanted.newest) continue;
    // A twin that has come later may stand before it.
    if (successor && (wanted.number == 0 || listed.number > successor_number)) continue;
    successor = index;
    successor_number = listed.number;
  }
  return successor;
}

}  // namespace qelora::dataport
