#pragma once

// sensors.cfg: the user's sensors with their calibration. See docs/formats/sensors-cfg.md.

#include <QString>
#include <cstdint>
#include <span>
#include <vector>

namespace qelora::formats {

/// The file's name in the configuration folder.
inline constexpr char kSensorsConfigName[] = "sensors.cfg";

struct SensorRecord {
  QString name = {};
  QString unit = {};
  float sense = 0;                ///< Volts per unit.
  float amplify = 0;              ///< An outside amplifier's factor.
  std::int32_t preamplifier = 0;  ///< 0 none, 1 a preamplifier, 2 the ICP supply.
  float reference = 0;            ///< The level of 0 dB.
  float shift = 0;
  QString afch = {};  ///< Its frequency-response correction file; empty for none.

  bool operator==(const SensorRecord&) const = default;
};

struct SensorDatabase {
  std::vector<SensorRecord> sensors;
  /// The file holds more than `sensors`: it could not be read, or a record with a bad number was left out.
  bool is_damaged = false;
};

/// The records in the file's order; none when there is no file.
SensorDatabase ReadSensors(const QString& path);

/// Replaces the file. One that is damaged is first kept under its name with ".bak" added. False, with the file
/// untouched, when either fails.
[[nodiscard]] bool WriteSensors(const QString& path, std::span<const SensorRecord> sensors);

}  // namespace qelora::formats
