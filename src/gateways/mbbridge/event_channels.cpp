#include "gateways/mbbridge/event_channels.h"

#include <algorithm>
#include <atomic>

#include "platform/bytes.h"

namespace qelora::mbbridge {

EventChannels::EventChannels(const platform::NamedMapping& mapping)
    : mapping_(mapping), map_(*mapping.As<formats::EventMap>()) {
  for (int index = 0; index < std::ssize(entries_); ++index) {
    entries_[index].has_memory = Reserve(&map_.entries[index], offsetof(formats::EventChannel, frames));
    if (entries_[index].has_memory) Show(index);
  }
}

bool EventChannels::AddEventChannel(SensorAddress stream, int channel_count) {
  const auto entry =
      std::ranges::find_if(entries_, [](const Entry& each) { return each.has_memory && each.stream.node == 0; });
  if (entry == entries_.end()) return false;
  *entry = {true, stream, channel_count};
  Show(static_cast<int>(entry - entries_.begin()));
  return true;
}

std::optional<int> EventChannels::FindEventChannel(SensorAddress stream) const {
  const auto entry = std::ranges::find(entries_, stream, &Entry::stream);
  return stream.node > 0 && entry != entries_.end() ? std::optional(entry - entries_.begin()) : std::nullopt;
}

void EventChannels::RemoveEventChannel(SensorAddress stream) {
  const std::optional<int> index = FindEventChannel(stream);
  if (!index) return;
  entries_[*index] = {.has_memory = true};
  Show(*index);
}

bool EventChannels::StoreEventFrame(SensorAddress stream, QByteArrayView frame) {
  const std::optional<int> index = FindEventChannel(stream);
  if (!index) return false;
  Entry& entry = entries_[*index];
  formats::EventChannel& shown = map_.entries[*index];
  if (frame.size() < formats::EventFrameBytes(entry.channel_count) || frame.size() > std::ssize(shown.frames[0])) {
    return false;
  }

  const int slot = entry.write_index;
  const int next = (slot + 1) % formats::EventChannel::kSlots;
  const bool is_first_lap = entry.counter <= formats::EventChannel::kSlots;
  if (is_first_lap &&
      !(Reserve(shown.frames[slot], frame.size()) && Reserve(&shown.first_values[slot], sizeof(std::int32_t)) &&
        Reserve(&shown.fractions_s[slot], sizeof(double)) && Reserve(&shown.sequence[next], sizeof(std::int64_t)))) {
    return false;
  }
  const auto [first_value, microseconds] = platform::FromBytes<std::array<std::int32_t, 2>>(frame);
  std::ranges::copy(frame, shown.frames[slot]);
  shown.first_values[slot] = first_value;
  shown.fractions_s[slot] = microseconds / 1e6;
  shown.sequence[next] = entry.counter++;
  entry.write_index = next;
  Show(*index);
  return true;
}

bool EventChannels::Reserve(const void* address, std::size_t size) const {
  return mapping_.Reserve(static_cast<const std::byte*>(address) - mapping_.Bytes().data(), size);
}

void EventChannels::Show(int index) const {
  const Entry& entry = entries_[index];
  formats::EventChannel& shown = map_.entries[index];
  std::atomic_thread_fence(std::memory_order_release);
  shown.interface = entry.stream.interface;
  shown.channel_count = entry.channel_count;
  shown.write_index = entry.write_index;
  shown.counter = entry.counter;
  std::atomic_ref(shown.node) = entry.stream.node;
}

}  // namespace qelora::mbbridge
