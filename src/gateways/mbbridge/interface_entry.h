#pragma once

#include <QString>
#include <array>
#include <compare>
#include <cstdint>
#include <deque>
#include <memory>
#include <optional>
#include <vector>

#include "formats/modbus.h"
#include "formats/sensor_map.h"
#include "platform/clock.h"

namespace qelora::mbbridge {

using Time = platform::Clock::SteadyTime;

/// On a very busy computer the reply of a serial sensor may come so long after its request.
inline constexpr std::chrono::milliseconds kLatestReply{300};
/// Before 16-bit samples and before the bytes of an event stream.
inline constexpr int kBlockHeaderBytes = 8;
/// The board's or gateway's own controller, which keeps the time for the sensors.
inline constexpr int kControllerNode = 1;
/// Sensors are looked for from 1 to this address.
inline constexpr int kLastNode = 63;

struct SensorAddress {
  int interface = 0;
  int node = 0;

  auto operator<=>(const SensorAddress&) const = default;
};

/// What a reply that came damaged or too late has taken out of a sensor's memory; at register 0 it is that to a probe.
struct TakenSamples {
  int node = 0;
  int start_register = 0;
  int bytes = 0;
  Time asked = {};
};

/// A request to a sensor with what it is for, and then the reply.
struct SensorTransfer : formats::ModbusTransfer {
  int base_register = 0;                 ///< Where the structure that it belongs to begins.
  bool map_transfer = false;             ///< It reads an area for another program.
  Time asked = {};                       ///< When it was sent, or else was to be.
  bool is_sent = false;                  ///< Else a sensor has lost no samples by it.
  bool is_patient = false;               ///< A serial board waits longer for the reply.
  bool reads_events = false;             ///< Its node is asked for nothing else.
  bool recognises = false;               ///< It reads a known structure again, to see whether the sensor is the same.
  std::vector<TakenSamples> taken = {};  ///< Noticed during this transfer, each by one lost reply.
};

/// A read of the structure at that register.
SensorTransfer StructureRead(int node, int base_register, int register_count);
/// A read of only its header; at register 0 it is the probe for a sensor.
SensorTransfer HeaderRead(int node, int base_register);
bool IsHeaderRead(const formats::ModbusTransfer& transfer);

/// What to read of a sensor's identity structure.
inline constexpr int kIdentityRegisters = offsetof(formats::IdentityStructure, text) / 2;
/// The channel's structure in the reply to its read.
formats::ChannelStructure ChannelIn(QByteArrayView data);

/// The way to the sensors of one interface. It carries one transfer at a time, and neither call waits.
class InterfaceLink {
 public:
  virtual ~InterfaceLink() = default;

  /// False while a transfer is under way or its outcome not taken, and once the link has broken.
  virtual bool IsFree() const = 0;
  virtual bool IsBroken() const { return false; }
  virtual void Send(const SensorTransfer& request) = 0;
  /// The transfer with its status, once it has one.
  virtual std::optional<SensorTransfer> TakeReply() = 0;
};

enum class InterfaceKind { kFree, kRs485, kSpi, kOtherBoard, kGateway };

/// A board or a gateway, and the requests that wait for it.
struct InterfaceEntry {
  static constexpr std::size_t kMostRequests = 999;

  bool IsInUse() const { return kind != InterfaceKind::kFree; }
  bool IsWorking() const { return link && !link->IsBroken(); }
  /// The registers of one read of samples, and of one piece of an area.
  int BlockRegisters() const;
  int ChunkRegisters() const;

  /// False, and nothing is queued, when the interface does not work or too many requests wait.
  bool EnqueueRequest(const SensorTransfer& request);
  /// Drops the link with all that waits for it.
  void Disconnect();

  InterfaceKind kind = InterfaceKind::kFree;
  QString description;
  std::uint32_t serial = 0;
  std::unique_ptr<InterfaceLink> link;
  std::deque<SensorTransfer> requests;
  std::deque<int> nodes_to_probe;
  bool polled_last = false;
};

using InterfaceTable = std::array<InterfaceEntry, formats::kMostInterfaces>;

/// Shows an interface in its row, or frees the row. The line setting and the enable flag are not touched.
void ShowInRow(const InterfaceEntry& entry, std::uint32_t serial_high, formats::BoardRow& row);

}  // namespace qelora::mbbridge
