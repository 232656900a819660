#pragma once

#include <QString>

#include "gateways/mbbridge/interface_entry.h"

namespace qelora::mbbridge {

/// modbus.log and modbusSerNum.log in the folder of settings. A line that cannot be written is dropped.
class SensorLog {
 public:
  SensorLog(const InterfaceTable& interfaces, const platform::Clock& clock) : interfaces_(interfaces), clock_(clock) {}

  void NewSensor(SensorAddress sensor) const;
  void LostSensor(SensorAddress sensor, const QString& channel) const;
  void LostLine(SensorAddress sensor, const QString& channel) const;
  /// Any other mishap, in the form of a lost sensor's line.
  void Fault(SensorAddress sensor, const QString& what) const;

  void SerialNumber(SensorAddress sensor, const QString& channel, const formats::SensorIdentity& identity,
                    bool is_new) const;

 private:
  QString TimeLine() const;
  QString Describe(SensorAddress sensor, const QString& what) const;

  const InterfaceTable& interfaces_;
  const platform::Clock& clock_;
};

/// Tells standard error of a failed transfer. The silence of a probed address or of a single value is no news.
void PrintTransferError(int interface, const SensorTransfer& transfer);

void JournalError(const QString& text);

}  // namespace qelora::mbbridge
