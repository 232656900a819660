#include <QTimer>
#include <algorithm>
#include <cmath>

#include "support/client/client.h"
#include "support/instrument/hosted_program.h"
#include "support/rig.h"
#include "support/signals.h"
#include "support/wait.h"

/// Two channels may have one identity, such as a channel and its copy that came back from another computer.
namespace qelora::test {
namespace {

constexpr float kRateHz = 25'000;
constexpr int kGreatest = -1;

/// Publishes a tone and its third harmonic of 100 mV.
class Tone : public Publisher {
 public:
  Tone(const QString& name, double hz, double peak) : Publisher(name, kRateHz) {
    constexpr int kSharedIdentity = 77;
    SetID(0, kSharedIdentity);
    const std::vector<float> harmonic = SineBlock(kRateHz / 10, 3 * hz / kRateHz, 100);
    std::ranges::transform(SineBlock(kRateHz / 10, hz / kRateHz, peak), harmonic, piece_.begin(), std::plus());
    for (int i = 0; i < 30; ++i) Append(piece_);
    timer_.callOnTimeout([this] { Append(piece_); });
    timer_.start(50);
  }

 private:
  std::vector<float> piece_ = std::vector<float>(kRateHz / 10);
  QTimer timer_;
};

struct Analyser {
  const char* program;
  double tone_hz;
  std::vector<int> channel_commands;
  std::vector<std::pair<int, double>> more_commands;
  int result_kind;
  int position;
  /// Of tones of 1000 and 2000 mV.
  double of_chosen, of_twin;
};

class Twins : public testing::TestWithParam<Analyser> {};

TEST_P(Twins, TheOneThatIsChosenIsMeasured) {
  const Analyser& row = GetParam();
  const Rig rig({.inputs = {Sine(row.tone_hz, 0.5)}});
  Client client;
  const Tone chosen("chosen", row.tone_hz, 1000), twin("twin", row.tone_hz, 2000);
  HostedProgram program(row.program);
  for (const auto& [code, value] : row.more_commands) program.SetParam(code, value);
  const auto choose = [&](const char* name) {
    for (const int code : row.channel_commands) program.SetParam(code, client.WaitForChannel(name));
  };
  const auto next = [&] {
    const std::vector<float> values = program.NextResult(row.result_kind);
    if (row.position == kGreatest) return values.empty() ? NAN : *std::ranges::max_element(values);
    return values.size() > static_cast<std::size_t>(row.position) ? values[row.position] : NAN;
  };
  const auto is = [](double value, double expected) { return std::abs(value / expected - 1) < 0.01; };

  next();
  choose("chosen");
  ASSERT_TRUE(WaitFor([&] { return is(next(), row.of_chosen); }));
  client.WaitSeconds(client.WaitForChannel("twin"), 0.5);  // Amid the next average.
  choose("twin");
  double value = 0;
  ASSERT_TRUE(WaitFor([&] { return !is(value = next(), row.of_chosen) && std::isfinite(value); }));
  EXPECT_TRUE(is(value, row.of_twin)) << value;
}

INSTANTIATE_TEST_SUITE_P(
    , Twins,
    testing::Values(Analyser{"crosslag", 1000, {0, 1}, {{9, 0}}, 9, kGreatest, 505e3, 2005e3},
                    Analyser{"crossoctave", 1000, {0, 1}, {{8, 0}, {12, 0}}, 0, 40, 707, 1414},
                    Analyser{"crossspec", 1000, {0, 1}, {{11, 0}}, 0, kGreatest, 500e3, 2000e3},
                    Analyser{"mainsnotch", 50, {0}, {}, 0, 1, 1000, 2000},
                    Analyser{"modalscope", 1000, {0, 1}, {}, 2, kGreatest, 900, 1900},
                    Analyser{"narrowspec", 1000, {0}, {{7, 0}, {14, 0}, {3, 1}}, 7, kGreatest, 707, 1414},
                    Analyser{"octavespec", 1000, {0}, {{4, 0}, {7, 0}}, 2, 40, 707, 1414},
                    Analyser{"syncaverage", 100, {0, 1}, {{22, 1}, {4, 0}}, 1, kGreatest, 707, 1414},
                    Analyser{"thdgauge", 1000, {0}, {}, 0, 1, 10, 5}),
    [](const auto& info) { return info.param.program; });

}  // namespace
}  // namespace qelora::test
