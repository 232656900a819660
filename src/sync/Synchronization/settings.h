#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

#include "frame/program_info.h"
#include "sync/Synchronization/datum.h"
#include "sync/Synchronization/source.h"

namespace qelora::synchronization {

inline constexpr int kBaudRates[] = {4800, 9600, 19200, 38400, 57600};
inline constexpr int kUsualBaud = 9600;
inline constexpr int kShortestAdvanceS = 1;
inline constexpr int kLongestAdvanceS = 30;

using WordPerRow = std::array<std::int32_t, kMostRows>;

constexpr WordPerRow UsualBaudRates() {
  WordPerRow rates{};
  rates.fill(kUsualBaud);
  return rates;
}

struct SyncSettings {
  frame::Utf16Header header;
  std::array<std::int32_t, 7> column_width = {30, 110, 130, 100, 100, 0, 0};  ///< Stored, and never read.
  WordPerRow baud_rate = UsualBaudRates();
  std::int32_t sync_enabled = 0;  ///< The user's request; whether it has been served is the engine's state.
  std::int32_t start_advance_s = 5;
  std::int32_t record_source_row = 0;
  WordPerRow port_input = {};   ///< Not by row but by port: see `PortIndex`.
  WordPerRow output_port = {};  ///< The n of "COMn", or 0.
  CoordSystem coord_system = CoordSystem::kWgs84;
  std::int32_t expanded = 1;
};
static_assert(sizeof(SyncSettings) == 2260);
static_assert(offsetof(SyncSettings, baud_rate) == 632);
static_assert(offsetof(SyncSettings, sync_enabled) == 1168);
static_assert(offsetof(SyncSettings, port_input) == 1180);
static_assert(offsetof(SyncSettings, output_port) == 1716);
static_assert(offsetof(SyncSettings, coord_system) == 2252);

inline constexpr frame::ProgramInfo kProgramInfo{
    .name = "Synchronization",
    .title = "Синхронизация устройств",
    .settings = {.file_pattern = "synchronization%02d.cfg", .copy_data_code = 0},
    .sizing = frame::Sizing::kOwn,
};

/// A serial row's place in `port_input`.
int PortIndex(const SyncSourceRow& row);

/// Whether a receiver's sentences come through this row: any module's, and a serial port's that the user has ticked.
bool IsInput(const SyncSettings& settings, const SyncSourceRow& row);

void ValidateSettings(SyncSettings& settings, std::span<const SyncSourceRow> rows);

}  // namespace qelora::synchronization
