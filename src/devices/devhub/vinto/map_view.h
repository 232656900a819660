#pragma once

#include <memory>

#include "formats/sensor_map.h"

namespace qelora::devhub::vinto {

/// mbbridge's "MyDataVinto", mapped for as long as a copy lives; null without one.
using MapView = std::shared_ptr<formats::SensorMap>;

/// Null unless mbbridge has made the mapping.
MapView OpenMapView();

/// Names a published channel, or with `kNone` a board, and then sets the state that makes mbbridge act.
inline constexpr int kNone = -1;
void FileRequest(formats::SensorMap& map, formats::MapState request, int channel_number, int board_index);

}  // namespace qelora::devhub::vinto
