#include "analysis/crossoctave/result.h"

#include <gtest/gtest.h>

#include <cmath>

#include "analysis/crossoctave/texts.h"

namespace qelora::crossoctave {
namespace {

using analysis::Integration;
using analysis::Quantity;
using analysis::YScale;

TEST(Result, LevelsKeepTheSignOfTheirPartAndOnlyTheMainCurveHasAFloor) {
  analysis::CrossBands average(4);
  average.magnitude = {4, 1, 1e-8f, 0};
  average.real = {4, -1, -1e-8f, 0};
  const Result result(average);

  const struct {
    Quantity quantity;
    Presentation presentation;
    std::vector<float> expected;
  } cases[] = {
      {Quantity::kLevel, {YScale::kLinear, 0.001f, 0}, {2, 1, 1e-4f, 0}},
      {Quantity::kLevel, {YScale::kDecibel, 0.001f, -10}, {66.0206f, 60, -10, -10}},
      {Quantity::kLevel, {YScale::kDecibel, 0, -10}, {126.0206f, 120, 40, -10}},
      {Quantity::kReal, {YScale::kLinear, 0.001f, 0}, {2, -1, -1e-4f, 0}},
      {Quantity::kReal, {YScale::kDecibel, 0.001f, 10}, {66.0206f, -60, 0, 0}},
  };
  for (const auto& [quantity, presentation, expected] : cases) {
    const std::vector<float> curve = result.Curve(quantity, presentation);
    for (std::size_t i = 0; i < expected.size(); ++i) EXPECT_NEAR(curve.at(i), expected[i], 5e-5) << expected[0];
  }

  const std::vector<float> unlimited = result.Curve(Quantity::kLevel, {YScale::kDecibel, 0.001f});
  EXPECT_NEAR(unlimited[2], -20, 1e-4);
  EXPECT_TRUE(std::isfinite(unlimited[3]));
}

TEST(Texts, TheLevelUnitNamesBothChannelsAndTheIntegration) {
  const struct {
    YScale y_scale;
    Integration integration;
    float second_reference;
    QString expected;
  } cases[] = {
      {YScale::kLinear, Integration::kIntegral, 0.001f, "(мВ*g с^2)^0.5"},
      {YScale::kDecibel, Integration::kNone, 0.001f, "дБ(0.001мВ,0.001g)"},
      {YScale::kDecibel, Integration::kSecondDerivative, 0.0005f, "дБ(0.001мВ,0.0005g/с^4)"},
      {YScale::kDecibel, Integration::kNone, 1e-9f, "дБ(0.001мВ,0.000000001g)"},
  };
  for (const auto& [y_scale, integration, reference, expected] : cases) {
    EXPECT_EQ(LevelUnit({.integration = integration, .y_scale = y_scale}, {.unit = "мВ", .reference = 0.001f},
                        {.unit = "g", .reference = reference}),
              expected);
  }
}

}  // namespace
}  // namespace qelora::crossoctave
