#pragma once

#include <map>

#include "server/acqserver/clock_drift.h"
#include "server/acqserver/devices/run.h"
#include "server/acqserver/devices/taken_sample.h"

namespace qelora::acqserver {

/// Some modules go on when the server stops the others, as somebody holds them exclusively. The next start has them
/// read on from their place in time.
class HeldModules {
 public:
  HeldModules(const SharedState& state, const ClockDrift& clock_drift, Modules& modules, Runs& runs)
      : state_(state), clock_drift_(clock_drift), modules_(modules), runs_(runs) {}

  /// Before a stop, after which any of them may go on.
  void NotePlaces();
  /// Its ADC begins anew.
  void Forget(const DeviceAddress& module) { taken_.erase(module); }

  /// Has an ADC read from where it samples at its channels' time. The others begin at `begin_s`, by `UptimeSeconds`.
  void JoinAdc(int index, double begin_s);
  /// The same for a DAC, when the ADC beside it has been joined.
  void JoinDac(int index);

 private:
  /// For how long a DAC had played when the ADC beside it was last read, and where that stood.
  struct Played {
    double seconds;
    int adc_position;
  };

  void NoteTaken();
  void NotePlayed();

  const SharedState& state_;
  const ClockDrift& clock_drift_;
  Modules& modules_;
  Runs& runs_;
  /// The next sample of each ADC at its last stop.
  std::map<DeviceAddress, TakenSample> taken_;
  std::map<DeviceAddress, Played> played_;
};

}  // namespace qelora::acqserver
