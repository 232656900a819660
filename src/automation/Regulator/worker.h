#pragma once

#include <array>
#include <chrono>
#include <functional>
#include <memory>
#include <vector>

#include "automation/Regulator/control_loop.h"
#include "automation/Regulator/output.h"
#include "automation/common/source.h"
#include "frame/dataport_thread.h"

namespace qelora::regulator {

/// Why regulation has ended by itself.
enum class Cutoff { kNoMeasurement, kNoOutput, kNewScale, kNewModule, kNewSignals, kRecordEnded, kProfileEnded };

/// Runs the loop: at each step of the input's time it measures, applies the law and writes the output.
class Worker : public frame::CCustomThreadDataport {
 public:
  /// They are called on the worker's thread.
  struct Handlers {
    /// Gets every step.
    std::function<void(const StepResult&)> take_result;
    /// Regulation is off from now on.
    std::function<void(Cutoff)> on_cutoff;
  };

  Worker(dataport::CDataportCtrl& port, Handlers handlers);
  ~Worker() override { Stop(); }

  /// Takes the settings over, with the input that they mean. When they ask for another output, it switches the old one
  /// off and restarts the loop.
  /// False when the output could not be had.
  bool Configure(const Settings& settings, const dataport::ChannelRef& input, const frame::ChannelList& channels);
  void SetProfile(Profile profile);
  void SwitchRegulation(bool is_on);
  /// Begins the profile and the PID law anew, at the input's present time.
  void Restart();
  void SetTime(double time_s) override;
  /// Switches the output off for the last time and gives it back. Waits for the modules' host.
  void ReleaseOutput();

 private:
  using Clock = std::chrono::steady_clock;

  Next RunPass() override;
  bool FindInput();
  /// False when the input cannot be read just now. `now` is when the breaks were looked for: the program may be held up
  /// in the middle of a step too.
  bool RunStep(Clock::time_point now);
  /// The level is set for the input as it is now.
  void HoldScale();
  /// Whether the input's values no longer mean what they did when the user set the level.
  bool HasNewScale();
  /// Whether the input is another program's result, and a record has begun or ended since regulation was switched on:
  /// it is made of other signals now.
  bool HasNewSignals() const;
  void CutOff(Cutoff reason);
  /// Keeps the output off, and the window told, while no steps come.
  void WatchInput(bool is_listed);

  const Handlers handlers_;
  Settings settings_;
  bool is_on_ = false;
  bool is_for_record_ = false;  ///< Regulation was switched on while a record was played.
  ControlLoop loop_;
  HostCalls host_calls_;
  std::unique_ptr<Output> output_;
  automation::Source input_;
  std::optional<QString> shown_unit_;  ///< Of the input, as the user sees it; empty while it is not listed.
  std::optional<QString> unit_;        ///< The same when regulation was switched on.
  std::optional<std::array<float, 3>> conversion_;  ///< Its sensitivity, amplifier and shift, from then on.
  Clock::time_point measured_at_;                   ///< By the clock that goes on through sleep.
  std::optional<Clock::time_point> played_at_;      ///< The output, by the same, since regulation is on.
  automation::BlockClock clock_{automation::Step::kFifth};
  Clock::time_point last_step_;
  Clock::time_point last_complaint_;
  std::vector<float> block_;
};

}  // namespace qelora::regulator
