#pragma once

#include <QByteArray>
#include <optional>
#include <vector>

#include "formats/modbus.h"
#include "formats/sensor_pages.h"
#include "platform/clock.h"
#include "simulator/sensors/sample_source.h"
#include "simulator/sensors/sensor_areas.h"

namespace qelora::simulator {

/// A simulated smart sensor, as a MODBUS slave.
class SmartSensor {
 public:
  SmartSensor(const SmartSensorSpec& spec, const platform::Clock& clock);

  /// The reply to an RTU request; empty when the request is damaged or meant for another node.
  QByteArray Answer(QByteArrayView request, formats::RtuCarrier carrier);

 private:
  SensorTime Now() const;
  const formats::SensorStructure& StructureOf(int type) const;
  int Node() const;

  /// The value area with the channels' values and the clock's time in it.
  QByteArray LiveValues() const;
  SampleSource* SourceAt(int byte_offset);
  QByteArray ReadEvents(int most_bytes);
  void Write(int byte_offset, QByteArrayView bytes);
  void Commit(const formats::SensorStructure& structure);

  const platform::Clock& clock_;
  platform::Clock::SteadyTime plugged_;
  double clock_at_plugging_s_;
  SensorAreas areas_;
  std::vector<formats::SensorStructure> structures_;  ///< The channels are the first.
  QByteArray staged_;                                 ///< The value area with writes that are not committed.
  std::vector<SampleSource> sources_;

  int event_channels_;
  double event_rate_hz_;
  std::optional<double> events_start_s_;
  std::int64_t events_made_ = 0;
  QByteArray event_bytes_;
};

}  // namespace qelora::simulator
