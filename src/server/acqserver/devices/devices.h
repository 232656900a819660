#pragma once

#include <chrono>
#include <functional>
#include <map>
#include <memory>
#include <vector>

#include "server/acqserver/devices/stream.h"
#include "server/acqserver/rings/channel_table.h"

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
  explicit Devices(const SharedState& state) : state_(state) {}
  ~Devices();

  Modules& modules() { return modules_; }
  bool IsRunning() const { return running_; }

  /// Scans for modules; the earlier ones must have been closed.
  void Open();
  void Close();

  /// Takes every module's block anew.
  void Refresh();

  /// Writes the modules' records into the block.
  void Publish() const;

  /// Starts the ADCs, and the DACs that have a channel in the table, at `start_ticks` (see QxSetStartTime). Calls
  /// `before_first_sample` when all is ready.
  void Start(const ChannelTable& table, std::uint64_t start_ticks, const std::function<void()>& before_first_sample);
  void Stop();
  /// Gives the stopped modules the inputs and sensor supplies that they had at the stop.
  void PutBackInputs() const;

  /// Moves the new samples into the rings. A module that was lost or interrupted stays so until the next start.
  DeviceNews Read();

  /// Drops all that is queued for one output of a DAC module.
  void SilenceOutput(int dac_module, int output);

 private:
  using Clock = std::chrono::steady_clock;

  enum class Outcome { kRead, kInterrupted, kLost };

  /// A module's state between a start and a stop.
  struct Run {
    std::unique_ptr<Stream> stream;  ///< Null without channels.
    FrameChannels channels;          ///< Where the stream writes.
    Clock::time_point read_at;
    int reads = 0;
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

  bool HasOutputInUse(const DeviceAddress& module) const;
  void ReadStarted();
  void NotePlayed();
  void JoinDac(int index);
  void ReadDac(int index);
  Outcome ReadModule(Module& module, Run& run, ModuleS& record, bool is_adc);

  const SharedState& state_;
  Modules modules_;
  std::vector<Run> adc_runs_;
  std::vector<Run> dac_runs_;
  /// By the serial number of a module.
  std::map<int, Played> played_;
  bool running_ = false;
  double cycle_fill_level_ = 0;
};

}  // namespace qelora::acqserver
