#pragma once

#include <chrono>
#include <functional>
#include <map>
#include <memory>
#include <set>
#include <vector>

#include "qxadc/start_moment.h"
#include "server/acqserver/clock_drift.h"
#include "server/acqserver/devices/sensor_watcher.h"
#include "server/acqserver/devices/stream.h"
#include "server/acqserver/devices/taken_sample.h"
#include "server/acqserver/devices/timed_start.h"
#include "server/acqserver/rings/channel_table.h"
#include "server/acqserver/time_base.h"

namespace qelora::acqserver {

/// What reading the modules brought to light.
struct DeviceNews {
  bool lost = false;         ///< A module no longer answers.
  bool interrupted = false;  ///< A module's settings changed or its ring overran: its stream cannot go on.
  bool dac_changed = false;  ///< That module has a DAC in use.
};

/// The open modules: starts and stops them together, reads them, and keeps their records in the block.
class Devices {
 public:
  Devices(const SharedState& state, const ClockDrift& clock_drift) : state_(state), clock_drift_(clock_drift) {}
  ~Devices();

  Modules& modules() { return modules_; }
  bool IsRunning() const { return running_; }

  /// The channel time at a moment by `UptimeSeconds`.
  using TimeByUptime = std::function<double(double uptime_s)>;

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

  /// Starts the ADCs, and the DACs that have a channel in the table, at `start_ticks` (see QxSetStartTime). Calls
  /// `before_first_sample` when all is ready. Where some modules have a source of time only these keep to a start time,
  /// and the others stand until `StartFollowers`: their clocks may be seconds off. Returns by how much
  /// the first was slow to begin: the channels of all go on so much later.
  double Start(const ChannelTable& table, std::uint64_t start_ticks, const std::function<void()>& before_first_sample);
  /// How a start with `start_ticks` went, as soon as that is known.
  std::optional<TimedBegin> TimedModulesBegan() const;
  bool AwaitsBegin() const { return timed_start_.has_value(); }
  /// Whether modules may still begin at that time. One that somebody holds exclusively stands until it is let go.
  bool ExpectsBegin() const;
  bool ObservesBegin() const { return timed_start_ && timed_start_->HasCome(); }
  /// Their samples get the time at which each of them really begins.
  void StartFollowers(const TimeByUptime& time_at);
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
  using Clock = std::chrono::steady_clock;

  enum class Outcome { kRead, kInterrupted, kLost };

  /// A module's state between a start and a stop.
  struct Run {
    std::unique_ptr<Stream> stream;  ///< Null without channels.
    FrameChannels channels;          ///< Where the stream writes.
    bool stands = false;             ///< Its inputs begin with this start.
    bool follows = false;            ///< Its module stands until those with a source of time have begun.
    double late_s = 0;               ///< By how much its samples are taken after their channels' time.
    RingPlace joined_at;             ///< Where it ran already.
    Clock::time_point read_at;
    Outcome outcome = Outcome::kRead;

    /// Takes back what was read since the last commit.
    void Retract();
    /// Null when the list has room for none of its channels.
    const ChannelRings* FirstListed() const;
    /// The time just after the newest sample of its channels.
    double ReachedTime() const;
  };

  /// For how long a DAC had played when the ADC beside it was last read, and where that stood.
  struct Played {
    double seconds;
    int adc_position;
  };

  /// Puts the channels of those in their place that began when a module was told to. There may be none, or several.
  using Placing = std::function<void(const std::vector<int>& began, qxadc::StartMoment told)>;

  /// Starts the modules that follow, or the others.
  void StartRuns(bool followers, const std::function<void()>& before_first_sample, const Placing& place);
  /// While a slow module starts the others are read, so that no fast one goes round its ring. Returns whether a failure
  /// held them up.
  bool StartBesideOthers(const Module& module, qxadc::StartMoment& told);
  std::vector<int> StartOrder() const;
  /// Before a module's first sample is read: the time of that in each of its inputs and echoes.
  void PlaceChannels(int index, const std::function<double(const ChannelRings&)>& time_of);
  /// The channels of these modules go on so much later than planned, as nearly as their rates allow. Returns that
  /// delay.
  double Delay(const std::vector<int>& modules, double late_s);
  /// The modules that begin when this one is told. Those that share a start signal do so when the last of them is.
  std::vector<int> StartedBy(int index) const;
  /// Puts the channels of a module in their place that has begun late.
  void FollowTimedStart(const Module& module, const Run& run, const qxadc::DeviceInfoBlock& block);
  /// Whether its samples can be given another time than that of a common start: those of an output beside them would
  /// keep theirs, and others may go by the same start signal.
  bool StandsAlone(int index) const;
  /// A module that has not begun with the others, as its source tells another time, follows them.
  void LeaveTimedStart(int index);
  bool HasOutputInUse(const DeviceAddress& module) const;
  /// When the next sample is taken, by its channel's time.
  double UptimeOf(const ChannelRings& rings) const;
  void NoteTaken();
  void NotePlayed();
  /// For a module that could not be stopped: has it stand where it samples at its channels' time. That is so much later
  /// than the others were ready.
  void FindPlace(int index, double later_s = 0);
  /// The same where it has gone round its ring since, as others were slow to start: its channels go on from now.
  void CatchUp(int index);
  /// Passes over what a module has sampled since its start. Returns from which word of its ring on it is read.
  int GoOnFromNow(int index);
  void JoinDac(int index);
  void ReadDac(int index);
  Outcome ReadModule(Module& module, Run& run, ModuleS& record, bool is_adc);

  const SharedState& state_;
  const ClockDrift& clock_drift_;
  Modules modules_;
  int looks_ = 0;
  std::vector<Run> adc_runs_;
  std::vector<Run> dac_runs_;
  /// The next one of each ADC at its last stop.
  std::map<DeviceAddress, TakenSample> taken_;
  double prepared_s_ = 0;     ///< When the modules were ready to be started, by `UptimeSeconds`.
  double usual_start_s_ = 0;  ///< How long after that the first was told, the last time that it was not slow.
  std::map<DeviceAddress, Played> played_;
  std::set<DeviceAddress> slow_;           ///< Those whose last start took long.
  std::optional<TimedStart> timed_start_;  ///< Until it has come.
  SensorWatcher sensor_watcher_;
  bool running_ = false;
  double cycle_fill_level_ = 0;
};

}  // namespace qelora::acqserver
