#pragma once

#include <netinet/in.h>

#include <QByteArray>
#include <QJsonValue>
#include <QString>
#include <cstdint>
#include <optional>
#include <vector>

#include "drivers/boards/board.h"
#include "simulator/terms.h"

/// The smart sensors' part of a rig file; docs/formats/rig-sensors.md has the details.
namespace qelora::simulator {

enum class SensorData { kSingleValues, kFloatBlocks, kIntegerBlocks };

struct SensorChannelSpec {
  QString name;
  QString unit;
  float rate_hz = 10;
  float max_level = 100;
  SensorData data = SensorData::kSingleValues;
  bool tells_time = false;  ///< By telegrams among floats, by time marks before integers.
  Input signal;
};

struct SmartSensorSpec {
  int node = 0;
  std::uint32_t serial = 0;
  double clock_offset_s = 0;  ///< By how much its clock is ahead of the computer's.
  std::vector<SensorChannelSpec> channels;
  int event_channels = 0;
  double event_rate_hz = 0;
};

struct BoardSpec {
  QJsonValue text;  ///< With any of it changed it is another board.
  drivers::BoardInfo info;
  std::uint32_t line_word = 0;
  QString device;        ///< The serial device of an outside slave; empty for simulated sensors.
  QString card;          ///< The image file of its memory card; empty for none.
  int damage_every = 0;  ///< The period, in answers, at which an SPI frame comes damaged; 0 for never.
  std::vector<SmartSensorSpec> sensors;
};

struct SensorRig {
  std::vector<BoardSpec> boards;
  std::optional<in_addr> gateway_adapter;
};

/// Paths in the file start at `folder`. Throws a `RigError` that names the key at fault.
SensorRig ParseSensorRig(const QByteArray& json, const QString& folder = ".");

}  // namespace qelora::simulator
