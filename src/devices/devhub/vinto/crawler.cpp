#include "devices/devhub/vinto/crawler.h"

#include "devices/devhub/vinto/device.h"
#include "platform/text.h"

namespace qelora::devhub::vinto {

Boards crawler::Gather() {
  if (!map_) map_ = OpenMapView();
  if (!map_) return {};
  Boards boards{map_, {}, map_->board_count};
  for (int index = 0; index < formats::kMostInterfaces; ++index) {
    const formats::BoardRow row = map_->boards[index];
    if (row.serial == 0) continue;
    boards.rows.push_back(
        {TopKey(platform::ReadField(row.description) + ' ' + QString::number(row.serial, 16)), index});
  }
  return boards;
}

int crawler::run(const Boards& boards) {
  // A new mapping names a channel. Any later answer is another's, who may not have looked at it yet.
  // Here and not on the polling thread, where it could cut into the request of a dialog that has just opened.
  if (boards.map && boards.map->State() == formats::MapState::kIdle && std::atomic_ref(boards.map->node) == 0) {
    FileRequest(*boards.map, formats::MapState::kReadRequested, kNone, kNone);
  }
  for (const Boards::Row& row : boards.rows) {
    factory_.Register(row.key, Kind::kSensor, [&](object& node) {
      if (node.kind == Kind::kSensor) node.sensor->AttachBoard(boards.map, row.index);
    });
  }
  return boards.count;
}

}  // namespace qelora::devhub::vinto
