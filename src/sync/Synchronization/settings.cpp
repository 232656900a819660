#include "sync/Synchronization/settings.h"

#include <algorithm>

namespace qelora::synchronization {

int PortIndex(const SyncSourceRow& row) {
  return std::clamp(row.port_number, 1, kMostRows) - 1;
}

bool IsInput(const SyncSettings& settings, const SyncSourceRow& row) {
  return !row.is_serial_port || settings.port_input[PortIndex(row)] != 0;
}

void ValidateSettings(SyncSettings& settings, std::span<const SyncSourceRow> rows) {
  const int count = static_cast<int>(rows.size());
  for (std::int32_t& baud : settings.baud_rate) {
    if (std::ranges::count(kBaudRates, baud) == 0) baud = kUsualBaud;
  }
  settings.sync_enabled = settings.sync_enabled != 0;
  frame::Limit(settings.start_advance_s, kShortestAdvanceS, kLongestAdvanceS);
  frame::Limit(settings.record_source_row, 0, std::max(count - 1, 0));
  for (std::int32_t& input : settings.port_input) input = input != 0;
  for (int row = 0; row < kMostRows; ++row) {
    std::int32_t& port = settings.output_port[row];
    if (port < 0 || (row < count && port == rows[row].port_number)) port = 0;
  }
  if (settings.coord_system < CoordSystem::kWgs84 || settings.coord_system > CoordSystem::kPz9002) {
    settings.coord_system = CoordSystem::kWgs84;
  }
  settings.expanded = settings.expanded != 0;
}

}  // namespace qelora::synchronization
