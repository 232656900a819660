#pragma once

#include <QByteArrayView>
#include <optional>

#include "gateways/mbbridge/sensor_table.h"

namespace qelora::mbbridge {

/// On a gateway's stream; see docs/formats/sensor-gateways.md.
inline constexpr int kStreamFrameBytes = 12;

/// Turns what sensors say into the table's channels, their samples and their events.
class ReplyProcessor {
 public:
  ReplyProcessor(InterfaceTable& interfaces, SensorTable& sensors, EventChannels& events, const SensorLog& log,
                 const platform::Clock& clock);

  /// Returns the next request of the walk over the sensor's structures, if the reply calls for one.
  std::optional<SensorTransfer> ProcessSensorReply(int interface, const SensorTransfer& reply);

  /// What the transfer tells of lost samples, whatever it was for itself.
  void NoteTakenSamples(int interface, const SensorTransfer& transfer);

  /// Takes the whole frames among the bytes, and returns the rest.
  QByteArrayView ProcessStream(int interface, QByteArrayView bytes);

 private:
  std::optional<SensorTransfer> TakeLoss(Sensor& sensor, const SensorTransfer& lost);
  std::optional<SensorTransfer> TakeHeader(Sensor& sensor, const SensorTransfer& reply);
  std::optional<SensorTransfer> TakeStructure(Sensor& sensor, const SensorTransfer& reply);
  std::optional<SensorTransfer> CorrectClock(const SensorTransfer& reply) const;
  void BeginEvents(Sensor& sensor);
  /// Returns a question that must be answered before the samples count.
  std::optional<SensorTransfer> TakeSamples(Sensor& sensor, const SensorTransfer& reply);
  void TakeEvents(Sensor& sensor, QByteArrayView data);
  void NoteEventsDropped(Sensor& sensor, bool dropped) const;

  InterfaceTable& interfaces_;
  SensorTable& sensors_;
  EventChannels& events_;
  const SensorLog& log_;
  const platform::Clock& clock_;
};

}  // namespace qelora::mbbridge
