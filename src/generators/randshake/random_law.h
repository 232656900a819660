#pragma once

#include <functional>
#include <optional>
#include <span>
#include <vector>

#include "generators/common/control/control_law.h"
#include "generators/common/control/transfer_watch.h"
#include "generators/randshake/drive.h"
#include "generators/randshake/meter.h"
#include "generators/randshake/progress.h"

namespace qelora::randshake {

/// What the user may change during a test.
struct LiveSettings {
  int averages = 1;
  shaker::TransferWatch transfer = {};
  /// A share of the profile's power, in place of the schedule's.
  std::optional<double> manual_level = {};
};

struct RandomSetup {
  shaker::SHAKERINFO shaker = {};
  /// One or more of them control.
  std::vector<shaker::CHANNELINFO> rows = {};
  shaker::Strategy strategy = shaker::Strategy::kSingle;
  /// It has a stage, and has passed `CheckForStart`.
  RandomProfile profile = {};
  /// The test pauses after so many seconds with a peak above the limit, if both are above 0.
  int allowed_peaks = 0;
  double peak_limit_g = 0;
  LiveSettings live = {};
};

/// A random test. Once a second it compares the control spectrum with the target, corrects the drive, and queues its
/// next second. The test's time runs from when the first stage's level is reached, which is done anew after a pause.
/// After an interruption the drive goes on as it was, at first without spectra, as no block of them holds a break.
class RandomLaw : public shaker::ControlLaw {
 public:
  /// The spectra outlive the law.
  RandomLaw(const shaker::LawContext& context, const RandomSetup& setup, SpectrumSource& spectra,
            std::function<void(RandomProgress)> report);

  void SetLiveSettings(const LiveSettings& live) { setup_.live = live; }

 private:
  /// What the channels gave without a drive, in g; measured anew after a pause.
  struct Rest {
    /// A control sensor that gives less has come off.
    double noise_reference;
    /// By row.
    std::vector<Reading> rows;
  };
  /// What the sensors gave for the first, weak drive of an approach.
  struct FirstAnswer {
    double drive_mv;
    std::vector<double> rows_g;
  };

  void Cycle() override;
  void OnInterruption() override;
  void OnPause(bool by_alarm) override;
  void OnResume() override;

  bool IsReadyToDrive(double now_s);
  /// For a second with a gap. True when the drive goes on without having been measured.
  bool PassOverGap(double now_s);
  void LearnRest(const Measurement& measured);
  void QueueSecond(double start_s);
  void WriteSecond();
  void Control(const Measurement& measured, double end_s);
  void BeginApproach();
  void Approach(const Measurement& measured, const RandomDrive::Heard& heard);
  /// Nothing is corrected by a suspect sensor, which may have come off.
  void HoldLevel(const Measurement& measured, const RandomDrive::Heard& heard, double end_s, bool is_suspect);
  void CorrectLevel(const Measurement& measured, const RandomDrive::Heard& heard);
  /// Whether no data are from before the last jump of the drive.
  bool IsAfterJump(const Measurement& measured) const { return measured.from_s >= jump_s_; }
  /// Whether the control spectrum says something of the drive as it is now.
  bool MayCorrectBy(const Measurement& measured, const RandomDrive::Heard& heard) const;
  bool HasSettled() const;
  /// Whether each control sensor stands out of its own noise, and all together out of the noise reference.
  bool HaveAllAnswered(const Measurement& measured) const;

  /// False when there is no further one.
  bool BeginNextStage();
  double ScheduledLevel() const;
  void FollowLevel();
  void NoteJump();

  void Average(const Measurement& measured);
  void Report(const Measurement& measured, bool is_test_time);

  // random_law_alarms.cpp
  std::optional<shaker::JournalEntry> CheckSensorsInApproach(const Measurement& measured) const;
  /// Whether each control sensor has answered since the last approach began.
  bool KnowsAnswers() const;
  /// For a level that has been held before.
  std::optional<shaker::JournalEntry> CheckRise(const Measurement& measured, const RandomDrive::Heard& heard);
  /// `level` is the lowest that was playing in that second.
  std::optional<shaker::JournalEntry> CheckSensorsAtLevel(const Measurement& measured, double level) const;
  /// For a drive that has not jumped.
  std::optional<shaker::JournalEntry> CheckAnswers(const Measurement& measured, double level);
  /// The power that a sensor gives on each line for that of the drive, and 0 where it gives little more than at rest.
  /// Empty while that is so on most lines.
  std::vector<float> LineGains(const Reading& reading, const Reading& rest, std::span<const float> drive) const;
  std::optional<shaker::JournalEntry> CheckTransfer(const Measurement& measured) const;
  std::optional<shaker::JournalEntry> CountOverload(const Measurement& measured);
  void WarnOfPower(const Measurement& measured);
  /// Of the second that was just queued.
  void WatchVoltage();

  RandomSetup setup_;
  const Target target_;
  const std::function<void(RandomProgress)> report_;
  /// From when on nothing plays, before the first approach and after a pause.
  platform::Clock::SteadyTime silent_from_;
  Meter meter_;

  /// The stage that has begun last, from 1, and the test's time at its end.
  std::size_t stage_ = 0;
  double stage_end_s_ = 0;
  double elapsed_s_ = 0;
  double resume_mark_s_ = 0;
  double level_;
  bool is_manual_;
  RandomDrive drive_;

  std::optional<Rest> rest_;
  platform::Clock::SteadyTime first_drive_;
  std::span<const float> second_;
  double second_start_s_ = 0;
  /// Whether that second is still to be written.
  bool is_refused_ = false;
  /// The end of the next second to measure; empty when the drive begins anew.
  std::optional<double> due_s_;
  bool is_at_level_ = false;
  /// Whether a level above 0 has been reached: a schedule may begin with silence.
  bool knows_drive_ = false;
  bool may_jump_ = false;
  /// Since the level was reached.
  int corrections_ = 0;
  /// The noise that the shaker got when sensors that answer last gave the level, as for 100 %; 0 before that.
  double usual_mv_ = 0;
  std::optional<FirstAnswer> first_answer_;
  /// Whether the last second was measured, with its spectra.
  bool is_watched_ = false;
  /// By row; from when the sensor first answered in the last approach.
  std::vector<std::vector<float>> line_gains_;
  /// From when on the last jump of the drive plays; infinite until it is queued.
  double jump_s_ = 0;
  bool has_warned_of_power_ = false;
  std::optional<platform::Clock::SteadyTime> full_drive_noted_;
  /// Without a break until now.
  int distorted_seconds_ = 0;
  bool has_asked_for_voltage_ = false;
  int peaks_left_;

  std::vector<std::vector<float>> averaged_;
  int averaged_count_ = 1;
};

}  // namespace qelora::randshake
