#include "devices/devhub/vinto/map_view.h"

#include "platform/named_mapping.h"

namespace qelora::devhub::vinto {

MapView OpenMapView() {
  auto mapping = platform::NamedMapping::OpenExisting(formats::kSensorMapName);
  if (!mapping || mapping->Bytes().size() < sizeof(formats::SensorMap)) return nullptr;
  const auto owner = std::make_shared<platform::NamedMapping>(std::move(*mapping));
  return {owner, owner->As<formats::SensorMap>()};
}

void FileRequest(formats::SensorMap& map, formats::MapState request, int channel_number, int board_index) {
  std::atomic_ref(map.channel) = channel_number;
  std::atomic_ref(map.node) = kNone;
  std::atomic_ref(map.interface) = board_index;
  std::atomic_ref(map.done) = 0;
  map.State() = request;
}

}  // namespace qelora::devhub::vinto
