#pragma once

#include <QByteArrayView>
#include <array>
#include <optional>

#include "gateways/mbbridge/interface_entry.h"
#include "platform/named_mapping.h"

namespace qelora::mbbridge {

/// The table of event streams in its mapping, whose pages are reserved as they are first written. A stream's address
/// has the node above its sensor's.
class EventChannels {
 public:
  /// Takes a mapping that is all zeros.
  explicit EventChannels(const platform::NamedMapping& mapping);

  /// False when no entry is free. An entry for which there is no memory never is.
  bool AddEventChannel(SensorAddress stream, int channel_count);
  std::optional<int> FindEventChannel(SensorAddress stream) const;
  void RemoveEventChannel(SensorAddress stream);
  /// False when the stream has no entry, the frame fits neither the stream nor a slot, or there is no memory.
  bool StoreEventFrame(SensorAddress stream, QByteArrayView frame);

 private:
  /// An entry as we know it: what stands in the mapping is open to every program.
  struct Entry {
    bool has_memory = false;
    SensorAddress stream = {};
    int channel_count = 0;
    int write_index = 0;
    std::int64_t counter = 1;
  };

  bool Reserve(const void* address, std::size_t size) const;
  void Show(int index) const;

  const platform::NamedMapping& mapping_;
  formats::EventMap& map_;
  std::array<Entry, std::tuple_size_v<decltype(formats::EventMap::entries)>> entries_;
};

}  // namespace qelora::mbbridge
