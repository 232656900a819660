#pragma once

#include <algorithm>
#include <functional>
#include <limits>
#include <map>
#include <memory>
#include <vector>

#include "generators/common/control/channel_setup.h"
#include "generators/common/control/control_law.h"
#include "generators/common/control/shaker_info.h"
#include "support/fake_clock.h"
#include "support/rig.h"

namespace qelora::simulator {
class FrontEnd;
}

namespace qelora::test {

/// The limits that the suite ships with.
shaker::SHAKERINFO ShippedShaker();

/// A simulated module and the part of the server that a control law meets, on a clock that the test runs: a minute of
/// a test takes a second or two. As with the real ones, the echo is 20 ms ahead of the inputs, and a block that comes
/// too late or too early is refused.
///
///   test::ShakerStand stand;
///   SweepLaw law(stand.Context(), {.rows = {stand.Sensor(0, Role::kControl)}, ...});
///   stand.Run(law, 60);
///   EXPECT_NEAR(Peak(stand.InputBetween(0, stand.Now() - 1, stand.Now())), 1, 0.05);
class ShakerStand : public shaker::Port {
 public:
  /// The module has one output, whose rate is a whole multiple of the inputs'. It has already run for two seconds.
  explicit ShakerStand(const RigModule& module = StandardShaker());
  ~ShakerStand() override;

  /// For the law's constructor. Its events are collected here.
  shaker::LawContext Context();
  shaker::CHANNELINFO Sensor(int input, shaker::Role role, shaker::Method method = shaker::Method::kPeak) const;
  FakeClock& clock() { return clock_; }

  // Letting time pass.

  /// The inputs' time.
  double Now() const;
  /// Steps the law as its thread would, for so long; the plant goes on when the law has ended.
  void Run(shaker::ControlLaw& law, double seconds);
  /// False when the condition did not come true in time.
  [[nodiscard]] bool RunUntil(shaker::ControlLaw& law, const std::function<bool()>& condition, double seconds);
  /// Until the law raises its next alarm, which it returns; an empty entry when none came in time.
  shaker::JournalEntry RunUntilAlarm(shaker::ControlLaw& law, double seconds);
  /// Without steps: the program stands still.
  void Pass(double seconds);

  // Trouble.

  /// Other inputs from now on, such as those of `StandardShaker(0)` for sensors that have come off.
  void Rewire(const RigModule& module);
  /// The modules stand still for so long, and drop what is queued. The inputs have missed that time, and the echo
  /// begins anew after it. The plant goes on.
  void RestartModules(double pause_s = 0.3);
  /// The same, and meanwhile the module's channels are not listed.
  void Unplug(double pause_s);
  /// Whether reads of the channel are refused.
  void RefuseReads(shaker::ChannelId channel, bool refuse = true) { channels_.at(channel).is_refused = refuse; }
  /// The sensors miss what has just been sampled, as when their module loses a block.
  void LoseSamples(double seconds) { gaps_.push_back({SampleAt(Now() - seconds), SampleAt(Now())}); }
  /// Whether the channel's time stands still, as when its module is gone.
  void Freeze(shaker::ChannelId channel, bool freeze = true);
  /// Every write, or each of the next ones, returns this code; 0 ends that.
  void FailWrites(int code, int writes = std::numeric_limits<int>::max()) {
    write_failure_ = code;
    failing_writes_ = writes;
  }
  /// How long the module takes to answer each order to its attenuator, which it follows at the end.
  void DelayAttenuator(double seconds) { attenuator_delay_s_ = seconds; }

  // Judging. The true signals are kept for `kKeptS`.

  static constexpr double kKeptS = 160;
  /// In the sensor's unit.
  std::vector<float> InputBetween(int input, double from_s, double to_s) const;
  /// In mV after the attenuator, at the inputs' rate.
  std::vector<float> OutputBetween(double from_s, double to_s) const;
  const std::vector<shaker::LawEvent>& Events() const { return events_; }
  /// How many of the law's entries hold this text.
  int CountInJournal(const QString& text) const;

  double Rate(shaker::ChannelId channel) override;
  std::optional<double> Time(shaker::ChannelId channel) override;
  shaker::ChannelId Echo() override;
  double Origin() override;
  double OutputRate() override { return module_.dac_rate_hz; }
  shaker::ChannelId Published(int index) override;
  void Publish(int index, double end_s, std::span<const float> samples) override;

 private:
  static constexpr int kPublishedChannels = 2;

  /// The newest samples of a signal.
  class Ring {
   public:
    Ring() = default;
    explicit Ring(double samples);

    std::int64_t End() const { return end_; }
    void Append(float sample) { samples_[end_++ & mask_] = sample; }
    /// What is skipped becomes NaN.
    void Seek(std::int64_t position);
    bool Copy(std::int64_t end, std::span<float> samples) const;

   private:
    std::vector<float> samples_;
    std::int64_t mask_ = 0;
    std::int64_t end_ = 0;
  };

  struct Channel {
    Ring ring;
    bool is_refused = false;
    std::optional<std::int64_t> frozen_at = {};
  };

  bool Fetch(shaker::ChannelId channel, double end_s, std::span<float> samples) override;
  shaker::MeasuringRange Range(shaker::ChannelId channel) override;
  int Write(double end_s, std::span<const float> millivolts) override;
  bool SetAttenuation(float factor) override;

  /// In samples of the inputs.
  struct Span {
    std::int64_t from;
    std::int64_t to;
  };

  static bool IsPublished(shaker::ChannelId id) { return id <= kPublishedChannels; }
  /// Whether some of these samples are NaN.
  bool HasMissed(shaker::ChannelId id, std::int64_t first, std::int64_t end);
  bool IsStandingStill() const { return !standstills_.empty() && played_.End() < standstills_.back().to; }
  bool IsAway() const { return is_unplugged_ && IsStandingStill(); }
  void Tick();
  void QueueOutput(std::int64_t end);
  void SampleInputs(std::int64_t end);
  shaker::ChannelId InputId(int input) const;
  std::int64_t SampleAt(double time_s) const;
  std::vector<float> Between(const Ring& ring, double from_s, double to_s) const;

  RigModule module_;
  const std::int64_t ratio_;
  std::unique_ptr<simulator::FrontEnd> front_end_;
  double input_range_v_ = 0;
  double input_step_v_ = 0;
  double output_step_mv_ = 0;
  FakeClock clock_;
  std::int64_t ticks_ = 0;
  std::vector<Span> standstills_;
  bool is_unplugged_ = false;  ///< During the last one.
  std::vector<Span> gaps_;

  std::vector<float> queue_;
  std::int64_t queued_frames_ = 0;
  float attenuation_ = 1;
  int write_failure_ = 0;
  int failing_writes_ = 0;
  double attenuator_delay_s_ = 0;
  /// The output before the attenuator, up to the echo's time.
  Ring unattenuated_;
  Ring played_;
  std::map<shaker::ChannelId, Channel> channels_;
  std::vector<shaker::LawEvent> events_;
};

/// The largest magnitude; 0 when empty.
double PeakOf(std::span<const float> samples);

}  // namespace qelora::test
