#include "automation/Filtration/chain.h"

#include <gtest/gtest.h>

#include <cmath>

#include "automation/Filtration/rate_limits.h"
#include "automation/Filtration/remote.h"
#include "automation/Filtration/summary.h"
#include "automation/Filtration/units.h"

namespace qelora::filtration {
namespace {

TEST(UnitRules, TurnTheSourcesUnitReferenceAndLevelsIntoTheProducts) {
  using enum Mode;
  using enum UnitClass;
  // The source has a rate of 100 Hz, and both its levels are 1.
  const struct {
    Mode mode;
    const char* unit;
    float reference;
    const char* new_unit;
    float new_reference, maximum, minimal;
    UnitClass unit_class = kPlain;
  } cases[] = {
      {kLinear, "g", 3e-5f, "g", 3e-5f, 1, 1},
      {kDifferentiation, "м/с", 1, "м/с/с", 1, 100, 1},
      {kDifferentiation, "Па*с^2", 1, "Па*с", 1, 100, 1},
      {kDifferentiation, "Па*с", 1, "Па", 1, 100, 1},
      {kDoubleDifferentiation, "Па", 1, "Па/с^2", 1, 1e4, 1},
      {kDoubleDifferentiation, "Па*с", 1, "Па/с", 1, 1e4, 1},
      {kDoubleDifferentiation, "Па*с^2", 1, "Па", 1, 1e4, 1},
      {kIntegration, "м/с^2", 1e-6f, "мм/с", 5e-5f, 1000, 10, kMetresToMillimetres},
      {kIntegration, "м/с", 5e-8f, "мм", 0.001f, 1000, 10, kMetresToMillimetres},
      {kIntegration, "мм/с^2", 0.3f, "мм/с", 5e-5f, 1, 0.01f},
      {kIntegration, "мм/с", 5e-5f, "мм", 0.001f, 1, 0.01f},
      {kIntegration, "рад/с", 5e-8f, "рад", 1e-6f, 1, 0.01f},
      {kIntegration, "Па", 2e-5f, "Па*с", 2e-5f, 1, 0.01f},
      {kIntegration, "g", 3e-5f, "мм/с", 5e-5f, 1e4, 100, kGToMillimetres},
      {kDoubleIntegration, "м/с^2", 0.0003f, "мм", 0.001f, 1, 1e-4f, kMetresToMillimetres},
      {kDoubleIntegration, "мм/с^2", 1, "мм", 1, 1, 1e-4f},
      {kDoubleIntegration, "м/с", 1, "м*с", 1, 1, 1e-4f},
      {kDoubleIntegration, "Па", 1, "Па*с^2", 1, 1, 1e-4f},
      {kDoubleIntegration, "g", 7, "мм", 7, 1e4, 1, kGToMillimetres},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << c.unit << " in mode " << static_cast<int>(c.mode));
    const auto [description, unit_class] = ApplyUnitRules(c.mode, {"", c.unit, 100, 1, 1, c.reference});
    EXPECT_EQ(description.unit, c.new_unit);
    EXPECT_EQ(description.reference, c.new_reference);
    EXPECT_FLOAT_EQ(description.max_level, c.maximum);
    EXPECT_FLOAT_EQ(description.min_level, c.minimal);
    EXPECT_EQ(unit_class, c.unit_class);
  }
}

TEST(Response, ShowsWhatEachKindOfStageDoes) {
  constexpr Stages kPass{.low_pass_on = 1, .low_pass_hz = 2000, .high_pass_on = 1, .high_pass_hz = 500};
  constexpr Stages kStop{.low_pass_on = 1, .low_pass_hz = 500, .high_pass_on = 1, .high_pass_hz = 2000};
  constexpr Stages kNarrowPass{.low_pass_on = 1, .low_pass_hz = 51, .high_pass_on = 1, .high_pass_hz = 49};
  constexpr Stages kNarrowStop{.low_pass_on = 1, .low_pass_hz = 45, .high_pass_on = 1, .high_pass_hz = 55};
  const double omega_db = 20 * std::log10(2 * std::numbers::pi * 100);
  const struct {
    Stages stages;
    int hz;
    double db;
  } cases[] = {{{}, 1000, 0},
               {kPass, 1000, 0},
               {kPass, 500, -3.01},
               {kPass, 16'000, -140},
               {kStop, 100, 0},
               {kStop, 8000, 0},
               {kStop, 500, -3.01},
               {kStop, 2000, -3.01},
               {kNarrowPass, 50, 0},
               {kNarrowPass, 49, -3.01},
               {kNarrowPass, 40, -84.05},
               {kNarrowStop, 45, -3.01},
               {kNarrowStop, 55, -3.01},
               {kNarrowStop, 60, -0.03},
               {{.high_pass_on = 1}, 1000, -3.01},
               {{.high_pass_on = 1}, 8000, 0},
               {{.mode = Mode::kDifferentiation}, 100, omega_db},
               {{.mode = Mode::kDoubleDifferentiation}, 100, 2 * omega_db},
               {{.envelope_on = 1, .envelope_time_s = 0}, 1000, 0}};
  // At this rate a point is a hertz.
  for (const auto& [stages, hz, db] : cases) EXPECT_NEAR(MeasureResponse(stages, 32'768)[hz], db, 0.05) << hz;
  EXPECT_LT(MeasureResponse(kStop, 32'768)[1000], -100);
  EXPECT_LT(MeasureResponse(kNarrowStop, 32'768)[50], -40);
}

TEST(Chain, TheEnvelopeIsThatOfTheWeightedSignal) {
  Chain chain({{.envelope_on = 1, .envelope_time_s = 0.1, .weighting_on = 1, .weighting_kind = dsp::WeightingKind::kA},
               25'000});
  std::vector<double> tone(50'000);
  for (std::size_t i = 0; i < tone.size(); ++i) tone[i] = 1000 * std::sin(2 * std::numbers::pi * i / 25);
  chain.Process(tone);
  // A leaves 1 kHz as it is.
  EXPECT_NEAR(tone.back(), 707.1, 1);
}

TEST(Chain, LeavesNothingOfABreakInTheSignal) {
  constexpr Stages kNarrowStop{.low_pass_on = 1, .low_pass_hz = 49, .high_pass_on = 1, .high_pass_hz = 51};
  constexpr Stages kNarrowPass{.low_pass_on = 1, .low_pass_hz = 51, .high_pass_on = 1, .high_pass_hz = 49};
  constexpr Stages kPass{.low_pass_on = 1, .low_pass_hz = 2000, .high_pass_on = 1, .high_pass_hz = 500};
  constexpr Stages kStop{.low_pass_on = 1, .low_pass_hz = 500, .high_pass_on = 1, .high_pass_hz = 2000};
  const struct {
    const char* name;
    Stages stages;
    double hz;
    double longest_s;
  } cases[] = {
      {"copy", {}, 80, 0},
      {"low-pass", {.low_pass_on = 1}, 80, 0.01},
      {"high-pass", {.high_pass_on = 1, .high_pass_hz = 5}, 80, 0.4},
      {"band-pass", kPass, 1000, 0.01},
      {"narrow band-pass", kNarrowPass, 50, 2.7},
      {"band-stop", kStop, 80, 0.02},
      {"narrow band-stop", kNarrowStop, 80, 1.5},
      {"difference", {.mode = Mode::kDoubleDifferentiation}, 80, 0.001},
      {"integral", {.mode = Mode::kIntegration}, 159, 11},
      {"integral above 10 Hz", {.mode = Mode::kDoubleIntegration, .high_pass_on = 1, .high_pass_hz = 10}, 80, 1},
      {"envelope", {.high_pass_on = 1, .high_pass_hz = 5, .envelope_on = 1, .envelope_time_s = 0.1}, 80, 0.7},
      {"weighting", {.weighting_on = 1, .weighting_kind = dsp::WeightingKind::kA}, 80, 0.1},
      {"third octave",
       {.octave_on = 1, .octave_fraction = dsp::OctaveFraction::kThirdOctave, .octave_centre_hz = 1000},
       1000,
       2},
  };
  for (const double rate_hz : {25'000.0, 33'333.0}) {
    for (const auto& [name, stages, hz, longest_s] : cases) {
      Chain steady({stages, rate_hz}), broken({stages, rate_hz});
      const auto length = static_cast<std::size_t>(rate_hz / 10);
      std::vector<double> all(length), after(length);
      double peak = 0, error = 0;
      std::size_t unknown = 0;
      // The second break comes before the slow chains have settled after the first.
      constexpr int kFirst = 200, kSecond = 205;
      for (int block = 0; block < 400; ++block) {
        for (std::size_t i = 0; i < length; ++i) {
          all[i] = after[i] = 5 + std::sin(1 + 2 * std::numbers::pi * hz * (block * length + i) / rate_hz);
        }
        steady.Process(all);
        if (block < kFirst) continue;
        if (block == kFirst || block == kSecond) broken.Restart();
        broken.ProcessSettled(after);
        for (std::size_t i = 0; i < length; ++i) {
          peak = std::max(peak, std::abs(all[i]));
          if (std::isnan(after[i])) {
            unknown = (block - kSecond) * length + i + 1;
          } else {
            error = std::max(error, std::abs(after[i] - all[i]));
          }
        }
      }
      EXPECT_LT(error, 0.02 * peak) << name << " at " << rate_hz;
      EXPECT_LE(unknown / rate_hz, longest_s) << name << " at " << rate_hz;
    }
  }
}

TEST(Summary, NamesTheStagesThatRunWithTheValuesThatTheyUse) {
  Stages stages{.mode = Mode::kDoubleIntegration,
                .low_pass_on = 1,
                .low_pass_hz = 50,
                .high_pass_on = 1,
                .high_pass_hz = 1e6,
                .envelope_on = 1,
                .weighting_on = 1,
                .weighting_kind = dsp::WeightingKind::kD,
                .octave_on = 1,
                .octave_centre_hz = 40};
  FitToRate(stages, 2500);
  const Stages running = Chain({stages, 2500}).RunningStages();
  EXPECT_EQ(DescribeStages(running).join(", "), "ПЗФ(50.00, 1249.99), Инт.2, Огиб.(1000.00), Окт.(31.5)");
  EXPECT_EQ(DescribeStages(StagesLeftOut(stages, running)), QStringList("Част. корр.(D)"));
  EXPECT_EQ(DescribeStages(Chain({stages, 0.5}).RunningStages()), QStringList());
  EXPECT_EQ(OctaveCentresAt(2500, dsp::OctaveFraction::kOctave), (std::vector<double>{31.5, 63, 125, 250, 500}));
}

TEST(RemoteCodes, AddressAFilterAndAField) {
  using enum RemoteTarget::Field;
  for (const auto& [code, filter, field] : {std::tuple(10, 0, kChannel),
                                            {1001, 99, kMode},
                                            {1009, 99, kName},
                                            {1010, 0, kWeightingOn},
                                            {1231, 22, kWeightingKind},
                                            {1235, 22, kLowPassHz},
                                            {2008, 99, kAskIdentity}}) {
    EXPECT_EQ(RemoteTarget::Of(code).value().filter, filter) << code;
    EXPECT_EQ(RemoteTarget::Of(code)->field, field) << code;
  }
  for (const int code : {-10, 9, 2009, 2231}) EXPECT_FALSE(RemoteTarget::Of(code)) << code;
}

}  // namespace
}  // namespace qelora::filtration
