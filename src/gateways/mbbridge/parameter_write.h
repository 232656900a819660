#pragma once

#include <QByteArray>
#include <chrono>
#include <cstdint>
#include <optional>
#include <vector>

#include "formats/modbus.h"

namespace qelora::mbbridge {

/// What a sensor or a board gave when it was read.
struct ParameterAreas {
  QByteArray values;
  QByteArray descriptions;
};

struct ParameterWrite {
  std::vector<formats::ModbusTransfer> requests;
  /// To the sensor's new address, a second after the others.
  std::vector<formats::ModbusTransfer> requests_after_move;
  /// How long the sensor then needs before it is read again.
  std::chrono::seconds pause{0};
  /// The value area as it will be.
  QByteArray values;
  /// The address that the sensor will have, if that changes.
  std::optional<int> new_node = {};
};

/// The requests that bring a sensor from the values that were `read` to the `edited` ones, of the same length. Only the
/// bodies of described structures count, and a channel's present value does not.
ParameterWrite PlanParameterWrite(const ParameterAreas& read, QByteArrayView edited, int node, std::uint64_t serial,
                                  int chunk_registers);

/// The values of an RS-485 board's only page.
struct BoardSettings {
  std::int32_t baud = 0;
  std::int32_t parity = 0;
  std::uint32_t serial = 0;
};

ParameterAreas BuildBoardPage(const BoardSettings& settings);
BoardSettings ReadBoardPage(QByteArrayView values);

}  // namespace qelora::mbbridge
