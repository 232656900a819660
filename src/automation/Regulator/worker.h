#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <vector>

#include "automation/Regulator/control_loop.h"
#include "automation/Regulator/output.h"
#include "automation/common/source.h"
#include "frame/dataport_thread.h"

namespace qelora::regulator {

/// Runs the loop: at each step of the input's time it measures, applies the law and writes the output.
class Worker : public frame::CCustomThreadDataport {
 public:
  /// `take_result` gets every step, on the worker's thread.
  Worker(dataport::CDataportCtrl& port, std::function<void(const StepResult&)> take_result);
  ~Worker() override { Stop(); }

  /// Takes the settings over. When they ask for another output, it switches the old one off and restarts the loop.
  /// Returns the channel that is driven; empty when no output could be had.
  std::optional<int> Configure(const Settings& settings, const frame::ChannelList& channels);
  void SetProfile(Profile profile);
  void SwitchRegulation(bool is_on);
  /// Begins the profile and the PID law anew, at the input's present time.
  void Restart();
  void SetTime(double time_s) override;
  /// Switches the output off and gives it back.
  void ReleaseOutput();

 private:
  using Clock = std::chrono::steady_clock;

  Next RunPass() override;
  bool FindInput();
  /// False when the input cannot be read just now.
  bool RunStep();
  /// Keeps the output off, and the window told, while no steps come.
  void WatchInput(bool is_listed);

  const std::function<void(const StepResult&)> take_result_;
  Settings settings_;
  bool is_on_ = false;
  ControlLoop loop_;
  std::unique_ptr<Output> output_;
  automation::Source input_;
  automation::BlockClock clock_{automation::Step::kFifth};
  Clock::time_point last_step_;
  Clock::time_point last_complaint_;
  std::vector<float> block_;
};

}  // namespace qelora::regulator
