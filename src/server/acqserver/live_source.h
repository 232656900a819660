#pragma once

#include <chrono>
#include <cstdint>
#include <map>
#include <optional>
#include <vector>

#include "server/acqserver/clock_drift.h"
#include "server/acqserver/demo_signals.h"
#include "server/acqserver/devices/dac_requests.h"
#include "server/acqserver/devices/device_settings.h"
#include "server/acqserver/devices/device_starter.h"
#include "server/acqserver/devices/device_watcher.h"
#include "server/acqserver/devices/devices.h"
#include "server/acqserver/devices/module_channels.h"
#include "server/acqserver/devices/source_watcher.h"
#include "server/acqserver/echo_origins.h"
#include "server/acqserver/stray_clocks.h"
#include "server/acqserver/time_base.h"

namespace qelora::acqserver {

/// The server outside file mode: feeds the table from the modules, or from the demo signals when it would be empty,
/// and follows every change of devices, settings, DAC requests and published channels.
class LiveSource {
 public:
  /// Opens and starts the modules.
  LiveSource(const SharedState& state, ChannelTable& table, DeviceWatcher& watcher);

  std::chrono::milliseconds CyclePeriod() const;

  /// One cycle. Tells the clients when it has rebuilt the list.
  void Serve();

  /// Stops the modules for file mode.
  void Suspend();

  /// Lists the live channels anew and starts them at a new time zero.
  void Resume();

 private:
  /// What a cycle has to do about the changes that it found. They are found again until they are carried out.
  struct Duties {
    bool rescan = false;
    bool reload_settings = false;
    bool restart = false;
    bool relist = false;
  };

  void SilenceAbandonedOutputs();
  Duties CollectDuties(const DeviceNews& news);
  void CarryOut(Duties duties, DeviceNews& news);
  /// Gives each module what devices.cfg says of it.
  void GiveSettings();
  void OpenDevices();
  void StopDevices();
  void StartDevices(bool resumes);
  /// Once the modules with a source of time have begun at its time, the others follow.
  void FollowTimedStart();
  /// Once a second.
  void FollowClocks(bool has_time_codes);
  void FollowSource();
  void FollowStrays();
  void ReserveMemory();
  void BuildChannelTable();
  std::vector<Channel> DescribeOutputs(int first_parameter_record);
  /// The latest time that an input has shown, also one that is away.
  double ReachedTime() const;
  /// Time codes set the time of a module's inputs alone, and its echo must have the same.
  double LeadOfInputsBeside(const ChannelRings& echo) const;
  /// How much of `ahead_s_` an input must not take over: its next time code would put it back, and drop its samples for
  /// so long. While an output of its module is in use no code moves it, and it stays in step with all others.
  double SurplusLead(const ChannelRings& input) const;
  /// Makes the streaming channels go on together from `time_s`, or as soon after it as their rates allow. Returns that
  /// time.
  double GoOnAt(double time_s);

  const SharedState& state_;
  ChannelTable& table_;
  DeviceWatcher& watcher_;
  DeviceSettings settings_;
  ClockDrift clock_drift_;
  Devices devices_;
  DeviceStarter starter_;
  TimeBase time_base_;
  SourceWatcher source_watcher_;
  StrayClocks stray_clocks_;
  unsigned cycles_ = 0;
  EchoOrigins echo_origins_;
  std::vector<HeldOutput> held_outputs_;
  std::vector<Channel> inputs_;
  CorrectionPlaces correction_places_;
  std::vector<Channel> outputs_;
  std::optional<DemoSignals> demo_;
  double ahead_s_ = 0;  ///< The lead of the fastest module's clock over the server's that the next start has to keep.
  /// The same for each channel that time codes tell the time, by its number.
  std::map<std::int32_t, double> told_ahead_s_;
};

}  // namespace qelora::acqserver
