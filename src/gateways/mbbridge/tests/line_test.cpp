// A sensor on a line that is cut and disturbed, in the test's own time.

#include <deque>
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

struct Faults {
  std::chrono::milliseconds cut_for;
  /// So many of a hundred replies come up to 0.4 s late, twice, or with a wrong bit.
  int late = 0;
  int doubled = 0;
  int damaged = 0;
};

/// The far end of 57600 baud, with a sensor that answers one request after the other. Its samples are their own
/// numbers, and none comes twice.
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
    clock_.Advance(std::max(std::min(end, coming_.empty() ? end : coming_.front().first), clock_.Now()) - clock_.Now());
    std::size_t size = 0;
    for (; HasCome() && size < buffer.size(); coming_.pop_front()) buffer[size++] = coming_.front().second;
    return size;
  }

  void DiscardInput() override {
    while (HasCome()) coming_.pop_front();
  }

 private:
  static constexpr auto kByteTime = 174us;

  bool HasCome() const { return !coming_.empty() && coming_.front().first <= clock_.Now(); }
  bool IsCut(Time time) const { return time >= start_ + 5s && time < start_ + 5s + faults_.cut_for; }
  int Below(int end) { return std::uniform_int_distribution(0, end - 1)(random_); }

  void Answer(QByteArrayView request, Time time) {
    const int registers = static_cast<std::uint8_t>(request[5]);
    QByteArray data(2 * registers, '\0');
    if (request[1] == 4) {
      const double made = std::chrono::duration<double>(time - start_).count() * kRateHz;
      for (data.clear(); data.size() < 2 * registers && taken_ + 1 <= made; ++taken_) {
        const QByteArrayView sample = platform::BytesOf(static_cast<float>(taken_));
        data.append(sample[1]).append(sample[0]).append(sample[3]).append(sample[2]);
      }
    }
    QByteArray reply = request.first(2).toByteArray() + static_cast<char>(data.size()) + data;
    reply += platform::BytesOf(formats::Crc16Modbus(reply));
    const int fault = time < start_ + 40s ? Below(100) : 100;
    if (fault < faults_.late) {
      time += Below(400) * 1ms;
    } else if (fault < faults_.late + faults_.doubled) {
      reply += reply;
    } else if (fault < faults_.late + faults_.doubled + faults_.damaged) {
      reply[Below(static_cast<int>(reply.size()))] ^= static_cast<char>(1 << Below(8));
    }
    for (const char byte : reply) {
      time += kByteTime;
      if (!IsCut(time)) coming_.emplace_back(time, byte);
    }
    free_at_ = time;
  }

  test::FakeClock& clock_;
  const Faults faults_;
  std::mt19937 random_;
  const Time start_ = clock_.Now();
  std::deque<std::pair<Time, char>> coming_;
  Time free_at_ = start_;
  std::int64_t taken_ = 0;
};

class DisturbedLine : public testing::TestWithParam<Faults>, protected Tables {
 protected:
  /// What is shown from now on, by its place in time.
  std::map<std::int64_t, float> Run(const BoardExchange& line, int& came) {
    constexpr double kTimeZeroS = -100;
    const Time start = clock.Now();
    SampleTimeline timeline(kRateHz, true);
    std::map<std::int64_t, float> shown;
    for (Time next_push = start; clock.Now() < start + 60s;) {
      if (std::optional poll = sensors.SchedulePoll(0, clock.Now())) {
        line(*poll, {});
        if (poll->status == formats::ModbusStatus::kGood) came += poll->data_length / 4;
        replies.ProcessSensorReply(0, *poll);
      } else {
        clock.Advance(std::min(sensors.NextPollTime(0), next_push) - clock.Now());
      }
      if (clock.Now() < next_push) continue;
      next_push += 150ms;
      SampleBatch batch;
      exchange.Live()->front().ring->Take(batch);
      const double now_s = std::chrono::duration<double>(clock.Now() - start).count() - kTimeZeroS;
      for (const auto& [end_s, samples] : timeline.Place(batch, {0, now_s, clock.Now()})) {
        std::int64_t place = dataport::SampleAtTime(end_s + kTimeZeroS, kRateHz) - std::ssize(samples);
        for (const float sample : samples) shown[place++] = sample;
      }
    }
    return shown;
  }
};

TEST_P(DisturbedLine, ShowsAllSamplesThatCameAndEachWhenItWasMade) {
  for (int seed = 0; seed < 5; ++seed) {
    const BoardExchange line =
        SerialExchange(std::make_shared<FaultyLine>(clock, GetParam(), seed), LineWord{57'600}, clock);
    formats::ChannelStructure image;
    image.rate_hz = kRateHz;
    sensors.AddChannel(sensors.BeginWalk({0, 2}), 0, image, clock.Now());
    int came = 0;
    int misplaced = 0;
    for (const auto& [place, sample] : Run(line, came)) {
      if (std::isnan(sample)) continue;
      --came;
      misplaced += std::abs(sample - static_cast<float>(place)) > 1;
    }
    EXPECT_EQ(misplaced, 0) << seed;
    EXPECT_LT(came, 60) << "but for those of the last moment; " << seed;
  }
}

INSTANTIATE_TEST_SUITE_P(, DisturbedLine,
                         testing::Values(Faults{100ms}, Faults{500ms}, Faults{8s}, Faults{15s}, Faults{0ms, 2},
                                         Faults{0ms, 0, 5}, Faults{0ms, 0, 0, 5}, Faults{3s, 1, 3, 3}));

TEST(CutLine, KeepsWhatItsSensorKeptInItsPlaces) {
  constexpr char kName[] = "block 2 (2)";
  test::SensorLine line({"2:333:block"});
  const test::SensorRig rig({line.Board()});
  test::Client client;
  const int channel = WaitForSensor(client, kName);
  const double from_s = client.CurrentTime(channel);
  line.Ask("cut 0.5");
  client.WaitUntil(channel, from_s + 3);
  line.Ask("cut 3");
  client.WaitUntil(channel, from_s + 8);
  const double start_s = line.StartUptime() - server::UptimeSeconds() + client.WorkingTime();
  const double to_s = client.CurrentTime(channel);
  const std::vector<float> samples = client.ReadAt(channel, to_s, static_cast<int>((to_s - from_s) * kRateHz));
  int missing = 0;
  for (std::size_t n = 0; n < samples.size(); ++n) {
    const double shown_s = to_s - dataport::TimeOfSample(std::ssize(samples) - static_cast<int>(n), kRateHz);
    if (std::isnan(samples[n])) {
      ++missing;
    } else {
      ASSERT_NEAR(shown_s, start_s + samples[n] / kRateHz, 0.05);
    }
  }
  // On a busy machine the sensor may answer too late.
  EXPECT_LT(missing, 150);
}

}  // namespace
}  // namespace qelora::mbbridge
