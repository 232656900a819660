#pragma once

#include <deque>
#include <limits>
#include <optional>
#include <span>
#include <vector>

#include "generators/common/control/port.h"
#include "platform/clock.h"

namespace qelora::shaker {

/// The only way to the shaker. It takes blocks only while control cycles complete and never far ahead, so that a
/// program that hangs or loses its sensors soon falls silent.
///
/// An *interruption* is a restart of the modules, a block that leaves a gap, a refused read, or no cycle for a second
/// beyond its period. Each silences the output. Data that overlap one, or any other silence that the law did not
/// queue, are *disturbed*: they say nothing of the shaker.
class Output {
 public:
  static constexpr double kMostAheadS = 4;
  /// A block that starts so far ahead is in time for every module.
  static constexpr double kLeastLeadS = 0.25;
  /// What a write returns when it was not tried: no cycle has completed since the last interruption.
  static constexpr int kHeld = 1;

  /// Begins with `Silence`, since an earlier test may still be playing.
  Output(Port& port, const platform::Clock& clock, platform::Clock::Duration cycle_period);

  /// How far the output has played; empty while it is gone.
  std::optional<double> Time() const { return port_.Time(port_.Echo()); }
  /// Until when the queue was heard before the last silence. While the server stands still, this supposes that the
  /// modules play on. If they have restarted meanwhile, what `sensor` has of that time tells when they stopped.
  double HeardUntil(ChannelId sensor) const;
  double Rate() const { return rate_hz_; }

  // Driving. A write returns 0, `kHeld` or a `dataport::WriteCode`; a block that ends too far ahead is out of time.

  /// The next block of a continuous drive. It replaces what is queued from `start_s` on, which must not lie after
  /// `DriveEnd`. `fade` plays after it unless the next block comes in time.
  int Continue(double start_s, std::span<const float> millivolts, std::span<const float> fade = {});
  /// Where the continuous drive ends, without its fade; empty when none is queued.
  std::optional<double> DriveEnd() const { return drive_end_s_; }
  /// Lets the continuous drive run out, and the next block start anywhere, without an interruption.
  void Rest();
  /// A block that stands by itself, such as a pulse. It ends a continuous drive.
  int Emit(double start_s, std::span<const float> millivolts);

  /// 0 to 1. After a silence it comes into force only when nothing old can play.
  void SetAttenuation(float factor);
  /// Overwrites the queue with zeros, and closes the attenuator.
  void Silence();
  /// The zeros alone, which wait for nobody: the attenuator's module may be slow to answer. Returns from when on
  /// nothing plays that was queued before; empty when that is not ensured.
  static std::optional<double> Wipe(Port& port, const platform::Clock& clock,
                                    double queue_end_s = std::numeric_limits<double>::infinity());
  /// The attenuator alone.
  static void Close(Port& port);

  // Watching.

  /// The law has read all the data of a cycle, those from `from_s` to `to_s`. False when they are disturbed.
  [[nodiscard]] bool CompleteCycle(double from_s, double to_s);
  bool IsDisturbed(double from_s, double to_s) const;
  /// For what only the law can see: a refused read, a spectrum that does not come.
  void Interrupt();
  /// For gaps that keep the law from measuring. Cycles in between do not end that trouble; `NoteMeasurement` does.
  void InterruptForGaps();
  void NoteMeasurement();
  /// For pulses of which none is due yet: silence by plan is no trouble, however often the modules pause in it.
  void NoteBreak();

  // `ControlLaw` calls these.

  /// Looks for an interruption.
  void Watch();
  /// No cycle is due until now: the test is paused.
  void Excuse();
  /// Whether there has been an interruption since the last call.
  bool TakeInterruption();
  /// Whether the last interruption came more than 5 s after the last cycle before the trouble began.
  bool IsLinkLost() const { return link_lost_; }

 private:
  static constexpr double kNever = std::numeric_limits<double>::infinity();

  struct Span {
    double from_s;
    double to_s;
  };

  int Queue(double start_s, std::span<const float> millivolts);
  double EndOf(double start_s, std::span<const float> millivolts) const;
  void WipeAndClose();
  double PlayedUntil() const;
  void OpenIfQuiet();
  void BeginDisturbance(double from_s);

  Port& port_;
  const platform::Clock& clock_;
  const platform::Clock::Duration cycle_period_;
  const double rate_hz_;
  double origin_s_;

  float attenuation_ = 0;
  bool is_open_ = false;
  /// False from when the attenuator has closed, or the queue was dropped.
  bool is_audible_ = false;
  /// When that was. After a restart, it was somewhere in between.
  Span heard_until_ = {0, 0};
  /// The output's time when it last moved.
  double time_s_ = 0;
  platform::Clock::SteadyTime moved_at_;
  /// From when on nothing plays that was queued before the last silence; empty while that is not ensured.
  std::optional<double> quiet_from_s_;
  double queue_end_s_ = kNever;
  std::optional<double> drive_end_s_;
  bool is_resting_ = false;

  platform::Clock::SteadyTime last_cycle_;
  double last_data_s_ = 0;
  bool is_cycling_ = false;
  bool interrupted_ = false;
  bool link_lost_ = false;
  bool is_blind_ = false;
  std::optional<platform::Clock::SteadyTime> troubled_since_;
  std::deque<Span> disturbances_;
};

}  // namespace qelora::shaker
