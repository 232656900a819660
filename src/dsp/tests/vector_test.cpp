#include <gmock/gmock.h>

#include <limits>

#include "dsp/arithmetic.h"
#include "dsp/convert.h"
#include "dsp/decimator.h"
#include "dsp/median.h"
#include "dsp/parabola.h"
#include "dsp/random.h"
#include "dsp/statistics.h"
#include "dsp/tests/judge.h"
#include "support/signals.h"

namespace qelora::dsp {
namespace {

using testing::ElementsAre;
using testing::IsNan;

constexpr float kNan = std::numeric_limits<float>::quiet_NaN();
constexpr float kInfinity = std::numeric_limits<float>::infinity();

TEST(Convert, TurnsOneChannelOfRawFramesIntoUnits) {
  const std::vector<std::int16_t> frames{1, -32768, 2, 3, 100, 4, 5, 32767};
  std::vector<std::int16_t> raw(3);
  ASSERT_EQ(Deinterleave(frames, 1, 3, raw), 3u);
  EXPECT_EQ(MinMax(raw).Peak(), 32768);
  std::vector<float> units(3);
  Convert(raw, units, 0.5f, 10);
  EXPECT_THAT(units, ElementsAre(-16394, 40, 16373.5));

  EXPECT_EQ(Deinterleave(frames, 2, 3, raw), 2u);
  EXPECT_EQ(Deinterleave(frames, 8, 3, raw), 0u);

  const std::vector<std::int32_t> wide{std::numeric_limits<std::int32_t>::min(), 1 << 30, 0};
  Convert(wide, units, 0x1p-31f);
  EXPECT_THAT(units, ElementsAre(-1, 0.5, 0));
  EXPECT_EQ(MinMax(wide).Peak(), 0x1p31);
}

TEST(Arithmetic, MultipliesAndAddsComplexNumbers) {
  using Complex = std::complex<float>;
  std::vector<Complex> values(37, {1, 2});
  Multiply(values, std::vector<Complex>(37, {3, -4}));
  Add(values, std::vector<Complex>(37, {0.5, 1}));
  EXPECT_THAT(values, testing::Each(Complex(11.5, 3)));
}

TEST(Statistics, DeviationOfDoublesSurvivesAnOffsetAndAnyBadSampleIsFound) {
  EXPECT_DOUBLE_EQ(StandardDeviation(std::vector{1e12 - 1, 1e12, 1e12 + 1}), 1);
  std::vector<float> values(100, std::numeric_limits<float>::max());
  EXPECT_TRUE(AllFinite(values));
  EXPECT_EQ(AfterLastGap(values).size(), 100u);
  for (const float bad : {kNan, kInfinity, -kInfinity}) {
    values[0] = values[70] = bad;
    EXPECT_FALSE(AllFinite(values));
    EXPECT_EQ(AfterLastGap(values).data(), &values[71]);
  }
}

TEST(Parabola, FindsTheVertexBetweenSamples) {
  const auto curve = [](double x) { return 5 - 2 * (x - 0.3) * (x - 0.3); };
  const Vertex top = ParabolaVertex(curve(-1), curve(0), curve(1));
  EXPECT_NEAR(top.offset, 0.3, 1e-12);
  EXPECT_NEAR(top.value, 5, 1e-12);
  EXPECT_THAT(ParabolaVertex(1, 2, 3), testing::FieldsAre(0, 2));
}

TEST(RandomIntegers, CoverTheirRangeEvenlyAndFollowTheSeed) {
  RandomIntegers numbers(7);
  std::vector<float> drawn(500'000);
  for (float& number : drawn) number = static_cast<float>(numbers.Next());
  EXPECT_THAT(MinMax(drawn), testing::FieldsAre(0, 32767));
  EXPECT_NEAR(Mean(drawn), 16383.5, 50);
  EXPECT_EQ(RandomIntegers(7).Next(), drawn[0]);
  EXPECT_NE(RandomIntegers(8).Next(), drawn[0]);
}

TEST(Arithmetic, AveragesHoldsAndClamps) {
  std::vector<std::complex<float>> average{{4, 8}, {-4, 0}};
  Accumulate(average, 0.75f, std::vector<std::complex<float>>{{8, 0}, {0, 4}}, 0.25f);
  Multiply(average, std::vector<float>{2, -1});
  EXPECT_THAT(average, ElementsAre(std::complex(10.0f, 12.0f), std::complex(3.0f, -1.0f)));

  std::vector<float> values{-9, 4, 1, kNan};
  HoldMaximum(std::span(values).first(3), std::vector<float>{-10, kNan, 9});
  ClampBelow(values, 0);
  SquareRoot(values);
  EXPECT_THAT(values, ElementsAre(0, 2, 3, IsNan()));
}

TEST(Statistics, SeesAValueAtEveryPlaceOfEveryLength) {
  for (std::size_t length = 1; length <= 100; ++length) {
    for (std::size_t place = 0; place < length; ++place) {
      std::vector<float> values(length, -2);
      values[place] = -1;
      ASSERT_EQ(Maximum(values).index, place);
      ASSERT_EQ(Sum(values), 1 - 2.0 * length);
      values[place] = -kInfinity;
      ASSERT_EQ(Minimum(values).index, place);
      ASSERT_FALSE(HasNan(values));
      std::vector<float> copy(length);
      ASSERT_FALSE(CopyAndFindNan(values, copy));
      ASSERT_EQ(copy, values);
      values[place] = kNan;
      ASSERT_TRUE(HasNan(values));
      ASSERT_TRUE(CopyAndFindNan(values, copy));
      ASSERT_EQ(Maximum(values).value, length > 1 ? -2 : 0);
      ASSERT_EQ(Minimum(values).index, place == 0 && length > 1 ? 1u : 0u);
    }
  }
  EXPECT_EQ(Mean({}), 0);
  EXPECT_EQ(Maximum({}).index, 0u);
}

TEST(Statistics, KeepsASmallRippleOnALargeConstant) {
  std::vector<float> values = test::UniformNoise(250'001);
  for (float& value : values) value = 5 + 0.001f * value;
  const auto expected = Judge(values, "results.append(np.array([x.mean(), x.std(ddof=1), x @ x, x[:-1] @ x[1:]]))");
  EXPECT_NEAR(Mean(values), expected[0], 1e-12);
  EXPECT_NEAR(StandardDeviation(values), expected[1], 1e-12);
  EXPECT_NEAR(SumOfSquares(values), expected[2], 1e-5);
  EXPECT_NEAR(DotProduct(std::span(values).subspan(1), values), expected[3], 1e-5);
}

TEST(Median, AgreesWithScipy) {
  std::vector<float> input = test::UniformNoise(1000);
  for (float& value : input) value = std::round(value * 20);  // Equal values are the hard case.
  std::vector<float> actual;
  for (const auto& [length, width] : {std::pair{1000, 17}, {1000, 3}, {5, 17}, {1, 3}, {10, 1}}) {
    actual.insert(actual.end(), input.begin(), input.begin() + length);
    MedianFilter(std::span(actual).last(length), width);
  }
  EXPECT_TRUE(AllNear(actual, Judge(input, R"(
from scipy.ndimage import generic_filter
for length, width in (1000, 17), (1000, 3), (5, 17), (1, 3), (10, 1):
    results.append(generic_filter(x[:length], np.median, width, mode='nearest')))"),
                      0));
}

TEST(Median, RemovesALoneNan) {
  std::vector<float> values{1, 2, kNan, 4, 5, 6};
  MedianFilter(values, 3);
  EXPECT_THAT(values, ElementsAre(1, 2, 4, 5, 5, 6));
}

TEST(Decimator, AgreesWithNumpyHoweverTheSignalIsCut) {
  const std::vector<float> input = test::UniformNoise(5000);
  std::vector<float> actual;
  for (const auto& [tap_count, factor] : {std::pair{173, 10}, {16, 2}, {9, 9}, {5, 1}}) {
    const auto taps = std::span(input).last(tap_count);
    FirDecimator decimator(taps, factor);
    decimator.Process(std::span(input).first(777));
    decimator.Reset();
    for (std::size_t start = 0, length = 0; start < input.size(); start += length++) {
      const auto outputs = decimator.Process(std::span(input).subspan(start, std::min(length, input.size() - start)));
      actual.insert(actual.end(), outputs.begin(), outputs.end());
    }
  }
  EXPECT_TRUE(AllNear(actual, Judge(input, R"(
for taps, factor in (173, 10), (16, 2), (9, 9), (5, 1):
    results.append(np.correlate(x, x[-taps:])[::factor].copy()))"),
                      1e-5));
}

TEST(Decimator, ReadsAndWritesOnlyWhatBelongsToItsOutputs) {
  const std::vector<float> taps(173, 1);
  std::vector<float> input(1000, 1);
  input[183] = kNan;
  std::vector<float> out(4, -1);
  EXPECT_EQ(Decimate(input, taps, 10, std::span(out).first(3)), 3u);
  EXPECT_THAT(out, ElementsAre(173, 173, IsNan(), -1));
}

}  // namespace
}  // namespace qelora::dsp
