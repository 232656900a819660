#pragma once

#include <QString>
#include <QStringList>
#include <optional>

#include "formats/sensor_map.h"
#include "platform/named_mapping.h"
#include "support/process.h"
#include "support/rig.h"

/// Smart sensors for scenarios. The test's target says `RUNS mbbridge acqserver qxhost`, and the first client starts
/// mbbridge. It probes two nodes a second from node 1 on, and again from there whenever a board comes or goes.
namespace qelora::test {

/// Parts of a rig file; docs/formats/rig-sensors.md says what they mean. `more_keys` are JSON members.
QString SensorChannel(const QString& name, double rate_hz, const QString& data, const QString& signal,
                      const QString& more_keys = {});
QString SmartSensor(int node, const QStringList& channels, const QString& more_keys = {});
QString SensorBoard(const QString& kind, const QString& serial, const QStringList& sensors,
                    const QString& more_keys = {});

/// A rig of one module with a constant input, and these boards.
class SensorRig {
 public:
  explicit SensorRig(const QStringList& boards, const QString& more_keys = {});
  void Rewrite(const QStringList& boards) const;

 private:
  const Rig rig_;
  const QString more_keys_;
};

/// Another program's end of "MyDataVinto". Its waits run the event loop, and throw when the patience runs out.
class SensorMapClient {
 public:
  /// Waits for mbbridge.
  SensorMapClient();

  formats::SensorMap* operator->() const { return mapping_->As<formats::SensorMap>(); }

  /// The interface with that serial number, once it has its row.
  int WaitForRow(std::uint32_t serial) const;
  void WaitForIdentity(int interface, int node) const;

  /// Each names a published channel, or with -1 an interface and node. Each returns when the state is idle again, and
  /// tells whether the areas were read.
  bool Read(int channel, int interface = -1, int node = -1) const;
  bool Write(int channel, int interface = -1, int node = -1) const;

  /// Where the value area has the field of that caption.
  char* Field(const QString& caption) const;

 private:
  bool Ask(formats::MapState state, int channel, int interface, int node) const;

  std::optional<platform::NamedMapping> mapping_;
};

/// Smart sensors at the far end of a serial line that can be cut and disturbed: sensor_line.py.
class SensorLine {
 public:
  /// Each sensor is "node:rate:kind"; that of node N is the channel "kind N (N)".
  explicit SensorLine(const QStringList& sensors);
  ~SensorLine();

  QString Board() const;
  /// By the clock that never steps; sample n of each sensor is made n / rate later.
  double StartUptime() const { return start_uptime_s_; }
  /// One of the script's commands, and its answer.
  QString Ask(const QString& command);

 private:
  Process process_;
  QString device_;
  double start_uptime_s_ = 0;
};

/// An Ethernet gateway in a network of its own, in which it also starts the server and so mbbridge: gateway_peer.py.
/// Make it before any client, and only where `CanHaveOwnNetwork`. The target also `RUNS client_peer`.
class GatewayPeer {
 public:
  static constexpr std::uint32_t kSerial = 0x1234;
  static constexpr std::uint32_t kSerialHigh = 0xAB;

  enum class Role { kListens, kCalls };

  /// Its sensors are "Gate (2)" and up. The first gives a 50 Hz sine, the others count modulo 32768.
  GatewayPeer(Role role, int sensors, int rate_hz);

  /// One of the script's commands, and its answer.
  QString Ask(const QString& command);
  /// Makes mbbridge probe from node 1 again.
  void RestartProbes();

 private:
  const SensorRig rig_;
  Process process_;
  int restarts_ = 0;
};

}  // namespace qelora::test
