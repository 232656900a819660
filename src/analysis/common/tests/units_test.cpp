#include "analysis/common/units.h"

#include <gtest/gtest.h>

#include "analysis/common/readout_texts.h"

namespace qelora::analysis {
namespace {

TEST(Units, FollowIntegrationAndDifferentiation) {
  using enum Integration;
  constexpr double kG = 9807.0 * 9807;
  const struct {
    const char* unit;
    float reference;
    Integration integration;
    Unit expected;
  } cases[] = {
      {"мВ", -1, kNone, {"мВ", 1e-6f}},
      {"мВ", 1, kDerivative, {"мВ/с", 1}},
      {"мВ*с", 1, kDerivative, {"мВ", 1}},
      {"мВ*с^2", 1, kDerivative, {"мВ*с", 1}},
      {"мВ", 1, kSecondDerivative, {"мВ/с^2", 1}},
      {"мВ*с", 1, kSecondDerivative, {"мВ/с", 1}},
      {"мВ*с^2", 1, kSecondDerivative, {"мВ", 1}},
      {"мВ", 1, kIntegral, {"мВ*с", 1}},
      {"м/с^2", 3e-4f, kIntegral, {"мм/с", 5e-5f, 1e6}},
      {"м/с", 5e-8f, kIntegral, {"мм", 1e-3f, 1e6}},
      {"мм/с^2", 0.3f, kIntegral, {"мм/с", 5e-5f}},
      {"мм/с", 5e-5f, kIntegral, {"мм", 1e-3f}},
      {"g", 3e-5f, kIntegral, {"мм/с", 5e-5f, kG}},
      {"g", 0.5f, kIntegral, {"мм/с", 0.5f, kG}},
      {"мВ", 1, kDoubleIntegral, {"мВ*с^2", 1}},
      {"м/с^2", 1e-6f, kDoubleIntegral, {"мм", 1e-3f, 1e6}},
      {"мм/с^2", 1, kDoubleIntegral, {"мм", 1}},
      {"мм/с", 1, kDoubleIntegral, {"мм*с", 1}},
      {"g", 1e-7f, kDoubleIntegral, {"мм", 1e-3f, kG}},
  };
  for (const auto& [unit, reference, integration, expected] : cases) {
    const Unit derived = DeriveUnit(unit, reference, integration);
    EXPECT_EQ(derived, expected) << unit << " became " << derived.text.toStdString() << " re " << derived.reference;
  }
}

TEST(Units, TheDecibelTextShowsTheReferencesFirstDigit) {
  EXPECT_EQ(DecibelUnitText({"мВ", 0.001f}, 3), "дБ(0.001мВ)");
  EXPECT_EQ(DecibelUnitText({"%s", 1}, 3), "дБ(1.000%s)");
  EXPECT_EQ(DecibelUnitText({"мм/с", 5e-5f}, 0), "дБ(0.00005мм/с)");
  EXPECT_EQ(DecibelUnitText({"В", 1}, 0), "дБ(  1.В)");
}

TEST(LineRange, TellsTheStepOfTheSlowestRangesToo) {
  EXPECT_EQ(LineRangeText(12.5, 25'000, 18.75).toStdString(),
            "Частотный диапазон - от 12.50Гц до 12500.00Гц.  Частотное разрешение - 12.50Гц.  Полоса анализа - 18.75");
  EXPECT_EQ(LineRangeText(0.001, 2.5, 0.0015).toStdString(),
            "Частотный диапазон - от 0.0010Гц до 1.25Гц.  Частотное разрешение - 0.0010Гц.  Полоса анализа - 0.0015");
}

}  // namespace
}  // namespace qelora::analysis
