#pragma once

#include <memory>
#include <optional>

#include "automation/Regulator/control_law.h"
#include "server/dataport/dataport.h"
#include "server/shared/host_calls.h"

namespace qelora::regulator {

using server::HostCalls;

/// What the regulator drives. It is off when it has been opened, and again when it is destroyed, also without a server.
/// For a digital one that holds as soon as the modules' host has done its calls.
class Output {
 public:
  /// Null when there is no such output, or another program drives it.
  static std::unique_ptr<Output> Open(HostCalls& calls, dataport::CDataportCtrl& port, const Settings& settings);
  virtual ~Output() = default;

  /// Whether it has played on since the last call. False also while the modules' host stands still.
  virtual bool HasPlayedOn() { return true; }
  /// Takes new settings over. False when they ask for another output, or this one is gone.
  virtual bool Adopt(const Settings& settings) = 0;

  /// One step, which was measured up to `time_s`.
  virtual void Write(const Drive& drive, double time_s) = 0;
  /// A step with the output off; without a time when the input has stopped.
  virtual void Rest(std::optional<double> time_s) = 0;
  /// For all the time between steps, which may be long: keeps it off if it is, whoever switches it on.
  virtual void KeepOff() {}
};

/// The highest level in mV that the user may ask of a DAC output; empty while the server does not know it.
std::optional<double> DacLevelLimit(const dataport::CDataportCtrl& port, int dac_channel);

std::unique_ptr<Output> OpenDacOutput(dataport::CDataportCtrl& port, const Settings& settings);
std::unique_ptr<Output> OpenDigitalOutput(HostCalls& calls, dataport::CDataportCtrl& port, const Settings& settings);

inline std::unique_ptr<Output> Output::Open(HostCalls& calls, dataport::CDataportCtrl& port, const Settings& settings) {
  return settings.output_digital ? OpenDigitalOutput(calls, port, settings) : OpenDacOutput(port, settings);
}

}  // namespace qelora::regulator
