#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <optional>
#include <vector>

#include "generators/common/control/control_law.h"
#include "generators/common/control/shaker_info.h"
#include "generators/common/control/transfer_watch.h"
#include "generators/common/shocks/engine/response_meter.h"
#include "generators/common/shocks/engine/series_progress.h"

namespace qelora::shaker {

/// Drives are synthesised for an output that is so many times faster than the inputs.
inline constexpr int kShockRateRatio = 4;

/// What the window gives the law of either shock program, beside the profile.
struct SeriesSetup {
  SHAKERINFO shaker = {};
  /// Exactly one of them controls.
  std::vector<CHANNELINFO> rows = {};
  /// In the control channel's unit per volt.
  TransferWatch transfer = {};
  /// Called on the law's thread: at each estimate and each shock, and a few times a second.
  std::function<void(SeriesProgress)> report = {};
};

/// How a program journals a series.
struct SeriesWording {
  QString response_begins;
  QString preliminary_begins;
  QString main_begins;

  // Clauses of the test procedure.
  int drive_limit;
  int low_coefficient;
  int high_coefficient;
  int acceleration;
  int velocity;
  int displacement;
};

struct SeriesPlan {
  ResponsePlan response;
  int count;
  std::int64_t period;  ///< In samples of the output.
  /// How far ahead a pulse is written, and how long after its start it can be judged.
  double lead_s;
  double record_s;
  /// The specimen has had its shock after this share of a pulse.
  double strike_share = 1;
  /// Main pulses that go unanswered for so long raise an alarm.
  std::optional<double> longest_silence_s = {};
  SeriesWording wording;
};

/// A series of shocks: the response is measured, preliminary pulses set the level, and then the main ones are counted.
/// It keeps a list of the pulses that it has written and looks for each where it is due. One that a pause or an
/// interruption keeps from the specimen is issued again; what the specimen has had is given, measured or not. After a
/// pause or an alarm nothing that was measured before it sets the level of a main pulse: the user may have turned the
/// amplifier.
class SeriesLaw : public ControlLaw {
 public:
  void SetTransferWatch(const TransferWatch& watch) { setup_.transfer = watch; }

 protected:
  SeriesLaw(const LawContext& context, const SeriesSetup& setup, const SeriesPlan& plan);

  /// Calls `BeginStage`.
  virtual void OnResponseKnown(const InverseResponse& response) = 0;
  /// The test goes on after a pause in one of the later stages. Calls `BeginStage` or `MeasureResponseAnew`.
  virtual void FindLevelAnew() = 0;
  /// How many more preliminary pulses have to be judged.
  virtual int PreliminaryPulsesLeft() const = 0;
  /// The drive of the stage's next pulse in mV, no longer than a period. `due` counts it and those that must follow.
  virtual std::vector<float> NextPulse(int due) = 0;
  /// By which that drive was made.
  virtual float PulseGain() const = 0;
  struct PlayedPulse {
    double answer_s;  ///< When its answer begins.
    Stage kind;
    float gain;
  };
  /// Measures a pulse, unless its data are refused or have a gap. Returns the worst of its reads.
  virtual ReadResult Judge(const PlayedPulse& pulse) = 0;

  /// Goes back to the first stage; `OnResponseKnown` follows once more. The drive is known to be right with this share
  /// of what the last response gave.
  void MeasureResponseAnew(float share = 1);
  /// Its first pulse comes so much later than it could.
  void BeginStage(Stage stage, double delay_s = 0);
  /// Hands the shock to the window, and counts it if it says so.
  void Publish(HeardShock shock);
  /// Journals a drive that is beyond the shaker's voltage.
  void NoteDrivePeak(std::span<const float> millivolts) const;
  // The test pauses for what these find as soon as the pulse has been judged. The user is asked about what was found
  // first, so call them from the cause to its consequences.
  void CheckShakerLimits(const ShockRow& shock);
  void CheckCoefficient();
  /// For a pulse that should have been heard.
  void ReportSilence() { alarms_.push_back(LostLink()); }
  /// True when the record's peaks were cut, and so say nothing.
  bool CheckOverload(ReadResult record);

  const SeriesSetup& setup() const { return setup_; }
  const CHANNELINFO& control() const { return setup_.rows[ControlRow(setup_.rows)]; }
  const ResponseMeter& meter() const { return *meter_; }
  /// How long after its drive a pulse's answer begins.
  double AnswerDelay() const { return answer_delay_s_; }
  /// For a pulse that was heard so much later than it was due, as when the sensor's module has another clock. What was
  /// no pulse must not hide the next one, so this goes half the way.
  void NoteLateness(double late_s) { answer_delay_s_ += late_s / 2; }
  /// Of the inputs.
  double Rate() const { return plan_.response.estimate.rate_hz; }
  SeriesStatus& status() { return status_; }
  Stage stage() const { return status_.stage; }

 private:
  struct Pulse {
    std::int64_t start;  ///< In samples of the output.
    std::int64_t length;
    Stage kind;
    float gain;
    /// The specimen has had it, but its answer is not whole.
    bool is_lost = false;
  };

  void Cycle() final;
  void OnInterruption() final;
  void OnPause(bool by_alarm) final;
  void WhilePaused() final;
  void OnResume() final;
  void OnEnd() final;

  /// By how much the data have advanced since the last call.
  double TakeNewData();
  void MeasureResponse(double cycle_s);
  void WatchNoise();
  void RunSeries();
  void JudgeDuePulses();
  void CountGiven(const Pulse& pulse);
  bool HaveDataCome(double end_s) const;
  void WatchMainStage();
  void WritePulses();
  bool BeginPulse(std::int64_t played);
  void SilenceAndDropPulses();
  bool IsTouched(const Pulse& pulse);
  /// Whether there were any.
  bool RaiseAlarms();
  void Report(SeriesProgress progress);

  double Seconds(std::int64_t samples) const { return static_cast<double>(samples) / output_rate_hz_; }
  std::int64_t Samples(double seconds) const;

  SeriesSetup setup_;
  const SeriesPlan plan_;
  const double output_rate_hz_;
  std::optional<ResponseMeter> meter_;
  double answer_delay_s_ = 0;
  SeriesStatus status_;
  std::vector<JournalEntry> alarms_;
  double now_s_ = 0;
  double reported_s_ = 0;
  double watched_s_ = 0;
  /// For how long the noise has not been heard.
  double unanswered_s_ = 0;
  /// Since a pause.
  bool is_level_old_ = false;

  std::deque<Pulse> pulses_;
  std::int64_t next_start_ = 0;
  /// The newest pulse, as far as it has yet to be written.
  std::vector<float> unwritten_;
  std::int64_t unwritten_start_ = 0;

  /// Main pulses that the specimen has had, measured or not.
  int given_ = 0;
  double given_s_ = 0;
  /// Whether the last pulse's answer had a gap.
  bool had_gap_ = false;
  /// When the last main pulse was heard, or else the first one played.
  std::optional<double> heard_s_;
};

}  // namespace qelora::shaker
