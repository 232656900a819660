// A sensor on a line that is cut and disturbed, in the test's own time.

#include <map>
#include <numeric>
#include <random>

#include "formats/crc16.h"
#include "gateways/mbbridge/board_link.h"
#include "gateways/mbbridge/sample_timeline.h"
#include "gateways/mbbridge/tests/tables.h"
#include "scenario.h"
#include "server/shared/uptime.h"

namespace qelora::mbbridge {
namespace {

using namespace std::chrono_literals;

constexpr float kRateHz = 333;
constexpr float kSlowRateHz = 10;
/// The first channel keeps its samples, which are their own numbers. The others tell only the present time, the last
/// with a minus.
constexpr std::array kBaseRegisters{0, 38, 76};
/// It keeps its samples too, and marks them with the time by its own clock.
constexpr int kMarkedRegisters = 114;
/// From here on all values are 0.
constexpr int kConstantRegisters = 152;
/// As fast as the first, and from a switch that changes with every third sample.
constexpr int kSwitchRegisters = 228;
constexpr double kStartS = 100;
constexpr double kClockBehindS = 1.6;

formats::ChannelStructure ImageAt(int base_register) {
  formats::ChannelStructure image{.header = {.size = sizeof image, .type = formats::kChannelStructure}};
  const bool is_fast = base_register == 0 || base_register == kMarkedRegisters || base_register == kSwitchRegisters;
  image.rate_hz = is_fast ? kRateHz : kSlowRateHz;
  return image;
}

struct Faults {
  std::chrono::milliseconds cut_for = {};
  /// So many of a hundred replies come up to 0.4 s late, twice, or with a wrong bit.
  int late = 0;
  int doubled = 0;
  int damaged = 0;
  /// For so long each takes 40 ms more, so that the line cannot carry all samples.
  std::chrono::milliseconds slow_for = {};
  int sensors = 1;
  /// More cuts, of 0.5 and 0.3 s, while the sensor's memory is read after the first.
  bool is_cut_again = false;
  /// In each sensor's memory at the start.
  int kept = 0;
  /// So many of a hundred replies lose a byte.
  int shortened = 0;
  /// Each takes so long, and the doubled ones come again so much later.
  std::chrono::milliseconds time_to_answer = {};
  std::chrono::milliseconds copied_after = {};
  std::chrono::milliseconds slow_after = 20s;  ///< See `slow_for`.
};

/// The far end of 57600 baud, where one request is answered after the other.
class FaultyLine : public drivers::SerialBoard {
 public:
  FaultyLine(test::FakeClock& clock, Faults faults, int seed) : clock_(clock), faults_(faults), random_(seed) {}

  std::optional<std::uint32_t> ReadUserWord() override { return 0; }
  bool WriteUserWord(std::uint32_t) override { return false; }
  bool SetLine(int, bool) override { return true; }
  void Recover() override {}

  drivers::BoardStatus Write(QByteArrayView request) override {
    const Time end = clock_.Now() + request.size() * kByteTime;
    if (!IsCut(clock_.Now()) && !IsCut(end)) Answer(request, std::max(end, free_at_));
    return drivers::BoardStatus::kOk;
  }

  std::optional<std::size_t> Read(std::span<char> buffer, std::chrono::milliseconds timeout) override {
    const Time end = clock_.Now() + timeout;
    clock_.Advance(std::max(std::min(end, coming_.empty() ? end : coming_.begin()->first), clock_.Now()) -
                   clock_.Now());
    std::size_t size = 0;
    for (; HasCome() && size < buffer.size(); coming_.erase(coming_.begin())) buffer[size++] = coming_.begin()->second;
    return size;
  }

  void DiscardInput() override { coming_.erase(coming_.begin(), coming_.upper_bound(clock_.Now())); }

 private:
  static constexpr auto kByteTime = 174us;
  static constexpr char kIntegersCode = 20;

  bool HasCome() const { return !coming_.empty() && coming_.begin()->first <= clock_.Now(); }
  bool IsCut(Time time) const {
    const auto is_within = [&](Time begin, std::chrono::milliseconds length) {
      return time >= begin && time < begin + length;
    };
    const Time end = start_ + 5s + faults_.cut_for;
    return is_within(start_ + 5s, faults_.cut_for) ||
           (faults_.is_cut_again && (is_within(end + 500ms, 500ms) || is_within(end + 1500ms, 300ms)));
  }
  int Below(int end) { return std::uniform_int_distribution(0, end - 1)(random_); }

  static QByteArray Words(QByteArrayView bytes) {
    QByteArray words;
    for (qsizetype at = 0; at + 1 < bytes.size(); at += 2) words.append(bytes[at + 1]).append(bytes[at]);
    return words;
  }

  QByteArray ReadSamples(int node, int start_register, int most_bytes, Time time) {
    const double made_s = std::chrono::duration<double>(time - start_).count();
    std::int64_t& taken = taken_.try_emplace(node, -faults_.kept).first->second;
    QByteArray data;
    const auto append_words = [&](QByteArrayView bytes) { data += Words(bytes); };
    const auto append = [&](double sample) { append_words(platform::BytesOf(static_cast<float>(sample))); };
    if (start_register == kMarkedRegisters + 4) {
      const auto second = [&] {
        return static_cast<std::uint32_t>(kStartS - kClockBehindS + static_cast<double>(taken) / kRateHz);
      };
      const std::uint32_t mark = second();
      append_words(platform::BytesOf(mark));
      data.append(4, '\0');
      for (; data.size() < most_bytes && taken + 1 <= made_s * kRateHz && second() == mark; ++taken) {
        data.append(static_cast<char>(taken >> 8)).append(static_cast<char>(taken));
      }
    } else if (const bool is_switch = start_register == kSwitchRegisters + 4;
               is_switch || start_register == kBaseRegisters[0] + 4) {
      for (; data.size() < most_bytes && taken + 1 <= made_s * kRateHz; ++taken) {
        append(static_cast<double>(is_switch ? taken / 3 % 2 : taken));
      }
    } else {
      append(start_register >= kConstantRegisters ? 0 : start_register == kBaseRegisters[1] + 4 ? made_s : -made_s);
      append(kSlowRateHz);
    }
    return data.left(most_bytes);
  }

  void Answer(QByteArrayView request, Time time) {
    const int bytes = 2 * static_cast<std::uint8_t>(request[5]);
    const QByteArray data = request[1] == 4
                                ? ReadSamples(request[0], static_cast<std::uint8_t>(request[3]), bytes, time)
                                : Words(platform::BytesOf(ImageAt(static_cast<std::uint8_t>(request[3])))).left(bytes);
    QByteArray reply = request.first(2).toByteArray() + static_cast<char>(data.size()) + data;
    if (request[3] == kMarkedRegisters + 4) reply[1] = kIntegersCode;
    reply += platform::BytesOf(formats::Crc16Modbus(reply));
    const int fault = time < start_ + 40s ? Below(100) : 100;
    time += faults_.time_to_answer;
    if (fault < faults_.late) {
      time += Below(400) * 1ms;
    } else if (fault < faults_.late + faults_.doubled) {
      if (faults_.copied_after == 0ms) reply += reply;
      if (faults_.copied_after > 0ms) Send(reply, time + reply.size() * kByteTime + faults_.copied_after);
    } else if (fault < faults_.late + faults_.doubled + faults_.damaged) {
      reply[Below(static_cast<int>(reply.size()))] ^= static_cast<char>(1 << Below(8));
    } else if (fault < faults_.late + faults_.doubled + faults_.damaged + faults_.shortened) {
      reply.remove(Below(static_cast<int>(reply.size())), 1);
    }
    const Time slow_from = start_ + faults_.slow_after;
    if (time >= slow_from && time < slow_from + faults_.slow_for) time += 40ms;
    free_at_ = Send(reply, time);
  }

  /// Returns its end.
  Time Send(const QByteArray& reply, Time time) {
    for (const char byte : reply) {
      time += kByteTime;
      if (!IsCut(time)) coming_.emplace(time, byte);
    }
    return time;
  }

  test::FakeClock& clock_;
  const Faults faults_;
  std::mt19937 random_;
  const Time start_ = clock_.Now();
  std::multimap<Time, char> coming_;
  Time free_at_ = start_;
  std::map<int, std::int64_t> taken_;  ///< Samples, by node.
};

struct SensorOnLine : Tables {
  struct Outcome {
    int came = 0;  ///< Values in sound replies.
    /// Of each channel, by the number of the sample since the start.
    std::vector<std::map<std::int64_t, float>> shown;
  };

  Outcome Observe(Faults faults, int seed, std::span<const int> base_registers) {
    const Time start = clock.Now();
    const BoardExchange line =
        SerialExchange(std::make_shared<FaultyLine>(clock, faults, seed), LineWord{57'600}, clock);
    std::vector<SampleTimeline> timelines;
    for (int node = 2; node < 2 + faults.sensors; ++node) {
      Sensor& sensor = sensors.BeginWalk({0, node});
      for (const int base : base_registers) {
        sensors.AddChannel(sensor, base, ImageAt(base), start);
        timelines.emplace_back(ImageAt(base).rate_hz, true);
      }
    }
    Outcome outcome{0, std::vector<std::map<std::int64_t, float>>(timelines.size())};
    std::optional<SensorTransfer> question;
    for (Time next_push = start; clock.Now() < start + 60s;) {
      if (std::optional poll = question ? question : sensors.SchedulePoll(0, clock.Now())) {
        line(*poll, {});
        if (poll->status == formats::ModbusStatus::kGood && !poll->recognises) outcome.came += poll->data_length / 4;
        question = replies.ProcessSensorReply(0, *poll);
        if (question) question->is_patient = poll->status == formats::ModbusStatus::kGood;
      } else {
        clock.Advance(std::min(sensors.NextPollTime(0), next_push) - clock.Now());
      }
      if (clock.Now() < next_push) continue;
      next_push += 150ms;
      const ServerTime now{0, kStartS + std::chrono::duration<double>(clock.Now() - start).count(), clock.Now()};
      for (std::size_t channel = 0; channel < timelines.size(); ++channel) {
        const LiveChannel& live = exchange.Live()->at(channel);
        SampleBatch batch;
        live.ring->Take(batch);
        for (const auto& [end_s, samples] : timelines[channel].Place(batch, now)) {
          std::int64_t number = dataport::SampleAtTime(end_s - kStartS, live.record.rate_hz) - std::ssize(samples);
          for (const float sample : samples) outcome.shown[channel][number++] = sample;
        }
      }
    }
    return outcome;
  }
};

class DisturbedLine : public testing::TestWithParam<Faults>, protected SensorOnLine {};

class SensorsOnLine : public testing::Test, protected SensorOnLine {};

TEST_P(DisturbedLine, ShowsAllSamplesThatCameAndEachWhenItWasMade) {
  for (int seed = 0; seed < 5; ++seed) {
    Outcome outcome = Observe(GetParam(), seed, std::span(kBaseRegisters).first(1));
    int misplaced = 0;
    for (const auto& shown : outcome.shown) {
      for (const auto& [number, sample] : shown) {
        if (std::isnan(sample)) continue;
        --outcome.came;
        misplaced += std::abs(sample - static_cast<float>(number)) > 1;
      }
    }
    EXPECT_EQ(misplaced, 0) << seed;
    EXPECT_LT(outcome.came, 60 * GetParam().sensors) << "but for those of the last moment; " << seed;
  }
}

TEST_P(DisturbedLine, ShowsNoValueOfAnotherChannelOrTime) {
  int shown = 0;
  for (int seed = 0; seed < 5; ++seed) {
    const Outcome outcome = Observe(GetParam(), seed, std::span(kBaseRegisters).subspan(1));
    for (const auto& [samples, sign] : {std::pair(outcome.shown[0], 1), {outcome.shown[1], -1}}) {
      for (const auto& [number, sample] : samples) {
        if (std::isnan(sample)) continue;
        ++shown;
        EXPECT_NEAR(sign * sample, static_cast<double>(number) / kSlowRateHz, 0.5) << seed;
      }
    }
  }
  EXPECT_GT(shown, 2000);
}

INSTANTIATE_TEST_SUITE_P(, DisturbedLine,
                         testing::Values(Faults{100ms}, Faults{500ms}, Faults{8s}, Faults{15s}, Faults{0ms, 2},
                                         Faults{0ms, 0, 5}, Faults{0ms, 0, 0, 5}, Faults{3s, 1, 3, 3},
                                         Faults{0ms, 0, 0, 0, 15s}, Faults{0ms, 2, 0, 0, 0ms, 2},
                                         Faults{8008ms, 0, 0, 0, 0ms, 1, true},
                                         Faults{0ms, 1, 0, 1, 0ms, 1, false, 10'000},
                                         Faults{3s, 0, 0, 0, 0ms, 1, false, 0, 5},
                                         Faults{.doubled = 5, .time_to_answer = 10ms, .copied_after = 3ms},
                                         Faults{.slow_for = 4500ms, .time_to_answer = 10ms, .slow_after = 0ms},
                                         Faults{.cut_for = 100ms, .slow_for = 6s, .sensors = 2, .slow_after = 0ms}));

TEST_F(SensorsOnLine, ShowNoCopyOfAnotherChannelsValueThoughSomeAreConstant) {
  for (int seed = 0; seed < 5; ++seed) {
    const auto [came, shown] = Observe({.doubled = 5, .time_to_answer = 10ms, .copied_after = 15ms}, seed,
                                       std::array{kBaseRegisters[1], kConstantRegisters, kConstantRegisters + 38});
    for (const auto& [number, value] : shown[0]) {
      EXPECT_FALSE(std::abs(value - static_cast<double>(number) / kSlowRateHz) > 0.5) << seed;
    }
    for (const auto& [number, value] : shown[1]) EXPECT_FALSE(std::abs(value) > 0) << seed;
  }
}

TEST_F(SensorsOnLine, LoseNothingOnAFullLineThoughTheSameSamplesComeAgainAndAgain) {
  const Outcome outcome = Observe({.sensors = 2, .time_to_answer = 5ms}, 0, std::array{kSwitchRegisters});
  EXPECT_GT(outcome.came, 0.99 * 2 * 60 * kRateHz);
}

TEST_F(SensorsOnLine, ThatMakeMoreThanItCarriesStillShowValues) {
  for (const int count : {4, 40}) {
    const auto outcome = Observe({.sensors = count, .kept = 10'000}, 0, std::span(kBaseRegisters).first(1));
    for (const auto& shown : outcome.shown) EXPECT_GT(std::ssize(shown), 50'000 / count) << count;
  }
}

TEST_F(SensorsOnLine, AreProbedAgainAtOnceIfTheirAnswerHasComeTooLate) {
  const BoardExchange line =
      SerialExchange(std::make_shared<FaultyLine>(clock, Faults{.late = 100}, 0), LineWord{57'600}, clock);
  for (const int node : {2, 3}) {
    SensorTransfer probe = sensors.Probe({0, node}).value();
    line(probe, {});
    replies.ProcessSensorReply(0, probe);
    clock.Advance(500ms);
  }
  ASSERT_EQ(interfaces[0].nodes_to_probe.size(), 1u);
  EXPECT_EQ(interfaces[0].nodes_to_probe.front(), 2);
  EXPECT_TRUE(sensors.Probe({0, 2}).value().is_patient);
}

TEST_F(SensorsOnLine, AreAskedWhenTheRequestLeavesHoweverLongTheLineWasBusyBefore) {
  struct Line : FaultyLine {
    Line(test::FakeClock& clock, Time& written) : FaultyLine(clock, {.late = 100}, 0), clock(clock), written(written) {}
    drivers::BoardStatus Write(QByteArrayView request) override {
      written = clock.Now();
      return FaultyLine::Write(request);
    }
    test::FakeClock& clock;
    Time& written;
  };
  Time written;
  const BoardExchange line = SerialExchange(std::make_shared<Line>(clock, written), LineWord{57'600}, clock);
  sensors.AddChannel(sensors.BeginWalk({0, 2}), 0, ImageAt(0), clock.Now());
  int sent = 0;
  for (int request = 0; request < 1000; ++request) {
    SensorTransfer poll = sensors.SchedulePoll(0, clock.Now()).value();
    line(poll, {});
    if (poll.is_sent) {
      ++sent;
      EXPECT_EQ(poll.asked, written);
    }
    clock.Advance(10ms);
  }
  EXPECT_GT(sent, 10);
}

TEST_F(SensorsOnLine, LoseNoSamplesWithTheLateReplyOfAnother) {
  struct Line : FaultyLine {
    using FaultyLine::FaultyLine;
    drivers::BoardStatus Write(QByteArrayView request) override {
      QByteArray of_another = request.toByteArray();
      of_another[0] = 3;
      return FaultyLine::Write(of_another);
    }
  };
  const BoardExchange line = SerialExchange(std::make_shared<Line>(clock, Faults{}, 0), LineWord{57'600}, clock);
  sensors.AddChannel(sensors.BeginWalk({0, 2}), 0, ImageAt(0), clock.Now());
  clock.Advance(100ms);
  SensorTransfer poll = sensors.SchedulePoll(0, clock.Now()).value();
  line(poll, {});
  EXPECT_TRUE(poll.is_sent);
  EXPECT_EQ(poll.taken.size(), 0u);
}

TEST_F(SensorsOnLine, LoseNoSamplesWithTheLateReplyOfAnotherThatIsDamagedToo) {
  struct Line : FaultyLine {
    using FaultyLine::FaultyLine;
    drivers::BoardStatus Write(QByteArrayView request) override {
      const QByteArray earlier = std::exchange(last, request.toByteArray());
      return earlier.isEmpty() ? drivers::BoardStatus::kOk : FaultyLine::Write(earlier);
    }
    QByteArray last;
  };
  const BoardExchange line =
      SerialExchange(std::make_shared<Line>(clock, Faults{.damaged = 100}, 0), LineWord{57'600}, clock);
  for (const int node : {2, 3}) sensors.AddChannel(sensors.BeginWalk({0, node}), 0, ImageAt(0), clock.Now());
  clock.Advance(100ms);
  for (const int node : {2, 3}) {
    SensorTransfer poll = sensors.SchedulePoll(0, clock.Now()).value();
    line(poll, {});
    EXPECT_TRUE(poll.is_sent && poll.node == node);
    EXPECT_EQ(poll.taken.size(), 0u);
  }
}

/// A sensor whose samples are their own numbers, and how far from these they are shown.
struct CountingSensor {
  static constexpr float kRate = 100;
  static constexpr int kBlock = 16;

  static Time At(double seconds) {
    return Time() + std::chrono::round<Time::duration>(std::chrono::duration<double>(seconds));
  }

  /// Asks it when it has so many samples.
  void Read(int samples, double asked_s) {
    std::vector<float> numbers(samples);
    std::iota(numbers.begin(), numbers.end(), made);
    made += samples;
    const auto kind = samples < kBlock ? SampleRead::Kind::kRest : SampleRead::Kind::kPart;
    EXPECT_FALSE(ring.Append(numbers, kind, At(asked_s)));
    ring.Take(batch);
    for (const auto& [end_s, placed] : timeline.Place(batch, {0, asked_s, At(asked_s)})) {
      double shown_s = end_s - dataport::TimeOfSample(std::ssize(placed), kRate);
      for (const float number : placed) {
        shown_s += 1 / kRate;
        if (std::isnan(number)) continue;
        ++shown;
        most_off = std::max(most_off, std::abs(shown_s * kRate - number));
      }
    }
  }

  SampleRing ring{kRate};
  SampleTimeline timeline{kRate, true};
  SampleBatch batch;
  int made = 0;
  int shown = 0;
  double most_off = 0;  ///< In samples.
};

TEST(LostReplies, LeaveNoSampleWhereItMayNotBelong) {
  CountingSensor sensor;
  for (; sensor.made < 500;) sensor.Read(5, (sensor.made + 5) / sensor.kRate);
  // The sensor hears the first only when it has a whole block, and the second never.
  sensor.ring.NoteLostReply(sensor.At(5.01));
  sensor.made += sensor.kBlock;
  for (int block = 0; block < 3; ++block) sensor.Read(sensor.kBlock, 6);
  sensor.ring.NoteLostReply(sensor.At(6.01));
  for (int block = 0; block < 2; ++block) sensor.Read(sensor.kBlock, 6.02);
  sensor.Read(602 - sensor.made, 6.02);
  for (; sensor.made < 700;) sensor.Read(5, (sensor.made + 5) / sensor.kRate);
  EXPECT_GT(sensor.shown, 600);
  EXPECT_LE(sensor.most_off, 2);
}

TEST(OverfullLine, LeavesNoTimeWrongOnceItCarriesAllSamplesAgain) {
  CountingSensor sensor;
  double time_s = 0;
  // It reads less than is made for 50 s, and then twice as much, until nothing waits.
  while (time_s < 50 || sensor.made + sensor.kBlock < time_s * sensor.kRate) {
    time_s += time_s < 50 ? 0.25 : 0.08;
    sensor.Read(sensor.kBlock, time_s);
  }
  const auto read_for = [&](double seconds) {
    for (const double end_s = time_s + seconds; time_s < end_s;) {
      time_s += 0.05;
      sensor.Read(static_cast<int>(time_s * sensor.kRate) - sensor.made, time_s);
    }
  };
  read_for(2);
  sensor.most_off = 0;
  read_for(1);
  sensor.ring.NoteLostReply(sensor.At(time_s));
  sensor.made += 10;
  time_s += 0.1;
  read_for(3);
  EXPECT_LE(sensor.most_off, 2);
}

TEST(NewChannel, HasNoPlaceInTimeBeforeItsFirstSoundReply) {
  const Time asked = Time() + 100s;
  SampleRing ring(kRateHz);
  SampleTimeline timeline(kRateHz, true);
  SampleBatch batch;
  ring.NoteLostReply(asked);
  ring.NoteTakenSamples(5, asked);
  ring.Take(batch);
  EXPECT_TRUE(timeline.Place(batch, {0, kStartS, asked}).empty());
  EXPECT_FALSE(ring.Append(std::array{1.0f, 2.0f}, SampleRead::Kind::kRest, asked + 1s));
  ring.Take(batch);
  timeline.Place(batch, {0, kStartS + 1, asked + 1s});
  ring.Take(batch);
  const auto pieces = timeline.Place(batch, {0, kStartS + 2, asked + 2s});
  ASSERT_EQ(pieces.size(), 1u);
  EXPECT_NEAR(pieces.front().end_s, kStartS + 1, 1e-6);
}

/// One that is silent for 3 s, and then comes faster than it is made until nothing waits.
TEST(JammedStream, GoesOnInItsPlaces) {
  constexpr float kStreamRateHz = 1000;
  for (const double speed : {1.3, 3.0, 20.0, 1000.0}) {
    for (int phase = 0; phase < 15; ++phase) {
      const Time start = Time() + 100s;
      SampleRing ring(kStreamRateHz);
      SampleTimeline timeline(kStreamRateHz, true);
      int sent = 0;
      int shown = 0;
      int misplaced = 0;
      int may_pass = 0;
      std::mt19937 random(phase);
      std::optional<double> usual_delay;
      for (int ms = 10; ms <= 40'000; ms += 10) {
        const Time now = start + ms * 1ms;
        const int jam_ms = 15'000 + 10 * phase;
        const bool is_jammed = ms > jam_ms && ms <= jam_ms + 3000;
        may_pass = is_jammed ? 0 : may_pass + static_cast<int>(10 * speed);
        const int count = random() % 2 == 0 ? 0 : std::min(ms - sent, std::exchange(may_pass, 0));
        std::vector<float> samples(count);
        std::iota(samples.begin(), samples.end(), static_cast<float>(sent));
        sent += count;
        if (count > 0) {
          EXPECT_FALSE(ring.Append(samples, SampleRead::Kind::kStream, now));
        }
        if (ms % 150 != 0) continue;
        SampleBatch batch;
        ring.Take(batch);
        for (const auto& [end_s, placed] : timeline.Place(batch, {0, kStartS + ms / 1000.0, now})) {
          const double offset = (end_s - kStartS) * kStreamRateHz - static_cast<double>(placed.size());
          for (std::size_t n = 0; n < placed.size(); ++n) {
            ++shown;
            const double delay = offset + static_cast<double>(n) - placed[n];
            if (!usual_delay) usual_delay = delay;
            misplaced += !(std::abs(delay - *usual_delay) < 0.5);
          }
        }
      }
      EXPECT_EQ(misplaced, 0) << speed << ' ' << phase;
      EXPECT_NEAR(usual_delay.value(), 0, 100) << speed << ' ' << phase;
      EXPECT_GT(shown, 39'000) << speed << ' ' << phase;
    }
  }
}

TEST(MarkedChannel, FollowsItsSensorsClockAlone) {
  const std::pair<Faults, int> cases[] = {{{}, 58}, {{100ms}, 58}, {{300ms}, 58}, {{3000ms}, 58}, {{.damaged = 5}, 50}};
  for (const auto& [faults, least_s] : cases) {
    for (int seed = 0; seed < 5; ++seed) {
      const auto outcome = SensorOnLine().Observe(faults, seed, std::span(&kMarkedRegisters, 1));
      int misplaced = 0;
      for (const auto& [number, sample] : outcome.shown.front()) {
        misplaced += std::abs(static_cast<double>(number) - (sample - kClockBehindS * kRateHz)) > 1.5;
      }
      EXPECT_EQ(misplaced, 0) << faults.cut_for.count() << ' ' << seed;
      EXPECT_GT(std::ssize(outcome.shown.front()), least_s * kRateHz) << faults.cut_for.count() << ' ' << seed;
    }
  }
}

TEST(CutLine, KeepsWhatItsSensorKeptInItsPlaces) {
  constexpr char kName[] = "block 2 (2)";
  constexpr float kRateHz = 100;  // A busy machine has to read more than that at any time.
  test::SensorLine line({"2:100:block"});
  const test::SensorRig rig({line.Board()});
  test::Client client;
  const int channel = WaitForSensor(client, kName);
  // Without what the sensor kept 350 would be missing each time. On a busy machine this sensor's replies stall too, and
  // then samples count only where their place is sure: so another cut may show it.
  constexpr int kMostMissing = 330;
  int missing = kMostMissing;
  for (int cuts = 0; cuts < 5 && missing >= kMostMissing; ++cuts) {
    const double from_s = client.CurrentTime(channel);
    line.Ask("cut 0.5");
    client.WaitUntil(channel, from_s + 3);
    line.Ask("cut 3");
    client.WaitUntil(channel, from_s + 8);
    const double start_s = line.StartUptime() - server::UptimeSeconds() + client.WorkingTime();
    const double to_s = client.CurrentTime(channel);
    const std::vector<float> samples = client.ReadAt(channel, to_s, static_cast<int>((to_s - from_s) * kRateHz));
    missing = 0;
    for (std::size_t n = 0; n < samples.size(); ++n) {
      const double shown_s = to_s - dataport::TimeOfSample(std::ssize(samples) - static_cast<int>(n), kRateHz);
      if (std::isnan(samples[n])) {
        ++missing;
      } else {
        ASSERT_NEAR(shown_s, start_s + samples[n] / kRateHz, 0.05);
      }
    }
  }
  EXPECT_LT(missing, kMostMissing);
}

}  // namespace
}  // namespace qelora::mbbridge
