#pragma once

#include <chrono>
#include <optional>

#include "server/acqserver/clock_drift.h"
#include "server/acqserver/devices/held_modules.h"
#include "server/acqserver/devices/run.h"
#include "server/acqserver/devices/sensor_watcher.h"
#include "server/acqserver/time_base.h"

namespace qelora::acqserver {

/// What reading the modules brought to light.
struct DeviceNews {
  bool lost = false;         ///< A module no longer answers.
  bool interrupted = false;  ///< A module's settings changed or its ring overran: its stream cannot go on.
  bool dac_changed = false;  ///< That module has a DAC in use.
};

/// The open modules: reads them, stops them, and keeps their records in the block. `DeviceStarter` starts them.
class Devices {
 public:
  /// A fast module fills its ring in half a second.
  static constexpr std::chrono::milliseconds kLongestUnread{100};

  Devices(const SharedState& state, const ClockDrift& clock_drift)
      : state_(state), held_modules_(state, clock_drift, modules_, runs_) {}
  ~Devices();

  Modules& modules() { return modules_; }
  Runs& runs() { return runs_; }
  HeldModules& held_modules() { return held_modules_; }
  bool IsRunning() const { return running_; }

  /// Scans for modules; the earlier ones must have been closed.
  void Open();
  void Close();

  /// Takes every module's block anew.
  void Refresh();

  /// Tells clients that the modules are about to be given their stored settings, or have been.
  void CountLook();

  /// Writes the modules' records into the block.
  void Publish() const;

  /// Whether a module that will start has the time from a receiver or a PTP clock.
  bool HasTimeSource() const;
  /// The first module that has the time from one.
  std::optional<DeviceAddress> TimeSource() const;

  /// All have been started, and `runs` says how they are read.
  void SetRunning();
  void Stop();
  /// Gives the stopped modules the inputs and sensor supplies that they had at the stop.
  void PutBackInputs() const;

  /// Moves the new samples into the rings. A module that was lost or interrupted stays so until the next start.
  DeviceNews Read();
  /// Reads the running modules that have waited for long: while others start, or before a stop, since the server may
  /// have been held up.
  void ReadOverdue();

  /// What the first module that has them says. Empty until then.
  std::optional<TimeCodeNews> TimeCodes() const;

  /// Drops all that is queued for one output of a DAC module.
  void SilenceOutput(int dac_module, int output);

 private:
  using Clock = Run::Clock;
  using Outcome = Run::Outcome;

  void ReadDac(int index);
  Outcome ReadModule(Module& module, Run& run, ModuleS& record, bool is_adc);
  /// Puts the channels of a module in their place that has begun late. Returns whether its samples have a time yet.
  bool FollowTimedStart(const Module& module, Run& run, const qxadc::DeviceInfoBlock& block);

  const SharedState& state_;
  Modules modules_;
  Runs runs_;
  HeldModules held_modules_;
  int looks_ = 0;
  SensorWatcher sensor_watcher_;
  bool running_ = false;
  double cycle_fill_level_ = 0;
};

}  // namespace qelora::acqserver
