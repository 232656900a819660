#pragma once

#include <functional>
#include <optional>
#include <set>
#include <vector>

#include "qxadc/start_moment.h"
#include "server/acqserver/devices/devices.h"
#include "server/acqserver/rings/channel_table.h"
#include "server/acqserver/time_base.h"

namespace qelora::acqserver {

/// Starts the open modules in line with each other, at once or at a given time.
class DeviceStarter {
 public:
  DeviceStarter(const SharedState& state, Devices& devices)
      : state_(state), devices_(devices), modules_(devices.modules()), runs_(devices.runs()) {}

  /// The channel time at a moment by `UptimeSeconds`.
  using TimeByUptime = std::function<double(double uptime_s)>;

  /// Starts the ADCs, and the DACs that have a channel in the table, at `start_ticks` (see QxSetStartTime). Calls
  /// `before_first_sample` when all is ready. Where some modules have a source of time only these keep to a start time,
  /// and the others stand until `StartFollowers`: their clocks may be seconds off. Returns by how much the first was
  /// slow to begin: the channels of all go on so much later.
  double Start(const ChannelTable& table, std::uint64_t start_ticks, const std::function<void()>& before_first_sample);
  /// How a start with `start_ticks` went, as soon as that is known.
  std::optional<TimedBegin> TimedModulesBegan() const;
  bool AwaitsBegin() const { return runs_.timed_start.has_value(); }
  /// Whether modules may still begin at that time. One that somebody holds exclusively stands until it is let go.
  bool ExpectsBegin() const;
  bool ObservesBegin() const { return runs_.timed_start && runs_.timed_start->HasCome(); }
  /// Starts the others. Their samples get the time at which each of them really begins.
  void StartFollowers(const TimeByUptime& time_at);

 private:
  /// Puts the channels of those in their place that began when a module was told to. There may be none, or several.
  using Placing = std::function<void(const std::vector<int>& began, qxadc::StartMoment told)>;

  /// Finds out which modules begin with this start and which follow, and the channels of each.
  void PrepareRuns(const ChannelTable& table, std::uint64_t start_ticks);
  /// Returns what `Start` does.
  double StartAtOnce(const std::function<void()>& before_first_sample);
  void StartAtGivenTime(const std::function<void()>& before_first_sample);

  /// Whether its samples can be given another time than that of a common start: those of an output beside them would
  /// keep theirs, and others may go by the same start signal.
  bool StandsAlone(int index) const;
  /// A module that has not begun with the others, as its source tells another time, follows them.
  void LeaveTimedStart(int index);
  bool HasOutputInUse(const DeviceAddress& module) const;

  /// Starts the modules that follow, or the others.
  void StartRuns(bool followers, const std::function<void()>& before_first_sample, const Placing& place);
  void StartDacs(bool followers);
  /// Has those read that run already: somebody holds them exclusively, and they could not be stopped.
  void JoinRunning(bool followers);
  /// Does so anew where an ADC has gone round its ring since, as others were slow to start: its channels go on from
  /// now.
  void CatchUp(int index);
  /// While a slow module starts the others are read, so that no fast one goes round its ring. Returns whether a failure
  /// held them up.
  bool StartBesideOthers(const Module& module, qxadc::StartMoment& told);
  /// An ADC that `runs_on` is read from where it was joined, and any other from its start. `told` is the default where
  /// that has yet to come.
  void BeginReading(int index, bool runs_on, qxadc::StartMoment told);
  /// Passes over what a module has sampled since its start. Returns from which word of its ring on it is read.
  int GoOnFromNow(int index);

  std::vector<int> StartOrder() const;
  /// The modules that begin when this one is told. Those that share a start signal do so when the last of them is.
  std::vector<int> StartedBy(int index) const;

  /// Before a module's first sample is read: the time of that in each of its inputs and echoes.
  void PlaceChannels(int index, const std::function<double(const ChannelRings&)>& time_of);
  /// The channels of these modules go on so much later than planned, as nearly as their rates allow. Returns that
  /// delay.
  double Delay(const std::vector<int>& modules, double late_s);

  const SharedState& state_;
  Devices& devices_;
  Modules& modules_;
  Runs& runs_;
  /// How long after they were ready the first module was told to start, the last time that it was not slow.
  double usual_start_s_ = 0;
  std::set<DeviceAddress> slow_;  ///< Those whose last start took long.
};

}  // namespace qelora::acqserver
