#pragma once

#include <functional>
#include <optional>
#include <vector>

#include "generators/common/control/control_law.h"
#include "generators/common/control/transfer_watch.h"
#include "generators/sweepshake/drive.h"
#include "generators/sweepshake/level_meter.h"
#include "generators/sweepshake/progress.h"
#include "generators/sweepshake/schedule.h"

namespace qelora::sweepshake {

struct SweepSetup {
  shaker::SHAKERINFO shaker = {};
  /// One or more of them control.
  std::vector<shaker::CHANNELINFO> rows = {};
  shaker::Strategy strategy = shaker::Strategy::kSingle;
  /// It has passed `CheckForStart`.
  SweepProfile profile = {};
  double ramp_up = 1.3;  ///< kS
  double control = 5;    ///< kR
  shaker::TransferWatch transfer = {};
};

/// A swept-sine test. It raises the drive until the control value is at the profile's level, and only then lets the
/// test's time run. After a pause or an interruption it reaches the level anew, at the frequency where it stood.
class SweepLaw : public shaker::ControlLaw {
 public:
  /// `report` is called once a second, and before each pause and the end.
  SweepLaw(const shaker::LawContext& context, const SweepSetup& setup, std::function<void(SweepProgress)> report);

  void SetTransferWatch(const shaker::TransferWatch& watch) { setup_.transfer = watch; }

 private:
  /// What is journalled only when it is not what was journalled last.
  enum class Notice { kNone, kSafe, kPermissible, kFullDrive };
  /// What the only control sensor gave for the weak drive of an approach, at its frequency.
  struct FirstAnswer {
    double drive_mv;
    double heard_g;
    bool is_steady = true;  ///< It has given as much ever since.
  };

  void Cycle() override;
  void OnInterruption() override;
  void OnPause(bool by_alarm) override;
  void WhilePaused() override;
  void OnResume() override;
  void OnEnd() override;

  std::optional<double> DataTime() const;
  void MeasureNoise(double now_s);
  void MeasureAndControl(double now_s, double cycle_s);
  bool ReadSensors(bool control_only);
  /// For a measurement without a result. After a gap the drive is held.
  void GiveUpCycle();
  double Combined(double Reading::*level) const;

  void Approach(double cycle_s);
  void Track(double cycle_s);
  void Record();
  /// False when it has reached the full drive.
  bool ScaleDrive(double factor);
  void Notify(Notice notice, const shaker::JournalEntry& entry);
  void Report();

  // sweep_law_alarms.cpp
  std::optional<shaker::JournalEntry> CheckShakerLimits() const;
  std::optional<shaker::JournalEntry> CheckSensors(double cycle_s);
  bool OnlyHums(double heard_g);
  bool IsDeaf(std::size_t row, double cycle_s);
  std::optional<shaker::JournalEntry> CheckCorridor();
  std::optional<shaker::JournalEntry> CheckTransfer() const;
  void NoteNoise(double noise_g) const;

  SweepSetup setup_;
  const Schedule schedule_;
  const std::function<void(SweepProgress)> report_;
  LevelMeter meter_;
  SweepDrive drive_;

  /// The end of the second that tells the noise.
  std::optional<double> noise_due_s_;
  bool knows_noise_ = false;
  bool is_sweeping_ = false;
  /// Whether the drive has been measured since it was last dropped.
  bool has_measured_ = false;
  /// That of the drive at its last measurement.
  double measured_hz_ = 0;
  double attenuation_;
  double previous_s_ = 0;
  double since_resume_s_ = 0;
  /// The test's time for the next block, which only a sweep under control moves on.
  double queued_s_ = 0;
  /// What the profile asks for where the table is. Only the queue is ahead of it.
  Target target_;
  std::vector<Reading> readings_;
  /// For how long a control sensor has been deaf to the drive, and the attenuator when none was.
  double deaf_s_ = 0;
  double heard_attenuation_ = 1;
  /// By row: how much of the control value a sensor has lately answered.
  std::vector<double> usual_shares_;
  std::optional<FirstAnswer> first_answer_;
  bool is_in_normal_corridor_ = false;
  Notice last_notice_ = Notice::kNone;
  platform::Clock::SteadyTime last_fade_;

  SweepProgress progress_;
  platform::Clock::SteadyTime last_report_;
  shaker::RecordedSecond second_;
  int cycles_in_second_ = 0;
};

}  // namespace qelora::sweepshake
