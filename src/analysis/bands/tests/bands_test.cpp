#include <gmock/gmock.h>

#include <QTemporaryDir>
#include <QtEndian>
#include <cmath>
#include <numbers>

#include "analysis/bands/band_bank.h"
#include "analysis/bands/kernels/filter_file.h"
#include "platform/files.h"

namespace qelora::analysis {
namespace {

using enum BandFraction;
using enum BandUse;

/// A sine in one decade, and silence in the others.
DecadeBlocks Sine(const BandBank& bank, double rate_hz, int decade, double frequency_hz, double rms = 1,
                  double lag_degrees = 0) {
  DecadeBlocks blocks = bank.NewBlocks();
  const double turns_per_sample = frequency_hz / rate_hz * std::pow(10, decade);
  for (int i = 0; float& sample : blocks[decade]) {
    sample = rms * std::numbers::sqrt2 * std::sin(2 * std::numbers::pi * (turns_per_sample * i++ - lag_degrees / 360));
  }
  return blocks;
}

TEST(BandTable, LabelsFollowTheRate) {
  const struct {
    BandFraction fraction;
    double rate_hz;
    BandUse use;
    std::size_t band;
    double label_hz;
  } cases[] = {
      {kOctave, 25'000, kSpectrum, 0, 0.125},
      {kOctave, 25'000, kSpectrum, 17, 16'000},
      {kOctave, 50'000, kSpectrum, 7, 31.5},
      {kOctave, 50'000, kCrossSpectrum, 7, 32},
      {kOctave, 250'000, kSpectrum, 16, 63'000},
      {kOctave, 100'000, kSpectrum, 16, 32'000},
      {kThird, 25'000, kSpectrum, 0, 0.1},
      {kThird, 25'000, kSpectrum, 25, 31.5},
      {kThird, 25'000, kSpectrum, 51, 12'500},
      {kThird, 50'000, kSpectrum, 0, 0.2},
      {kThird, 50'000, kSpectrum, 50, 20'000},
      {kTwelfth, 25'000, kSpectrum, 160, 971.628},
      {kTwentyFourth, 25'000, kSpectrum, 344, 1966.75},
  };
  for (const auto& [fraction, rate_hz, use, band, label_hz] : cases) {
    EXPECT_NEAR(BandFrequencies(fraction, rate_hz, use).at(band) / label_hz, 1, 3e-6) << rate_hz << " " << label_hz;
  }
}

TEST(BandBank, EveryBandReadsASineAtItsLabel) {
  for (const BandFraction fraction : {kOctave, kThird, kTwelfth, kTwentyFourth}) {
    for (const double rate_hz : {25'000.0, 250'000.0}) {
      for (const BandUse use : {kSpectrum, kCrossSpectrum}) {
        const BandBank bank = BandBank::Build(fraction, rate_hz, use).value();
        ASSERT_EQ(std::ssize(bank.Frequencies()), BandCount(fraction));
        std::vector<float> powers(bank.Count());
        for (std::size_t band = 0; band<bank.Count(); band += fraction> kThird ? 37 : 1) {
          const double label_hz = bank.Frequencies()[band];
          float strongest = 0;
          for (int decade = 0; decade < DecadeBlocks::kCount; ++decade) {
            const double share_of_rate = label_hz * std::pow(10, decade) / rate_hz;
            if (share_of_rate > 0.45 || share_of_rate < 0.03) continue;
            bank.Measure(Sine(bank, rate_hz, decade, label_hz), powers);
            strongest = std::max(strongest, powers[band]);
          }
          // The shortest kernels, of six and seven points, let some of the mirror frequency through.
          EXPECT_NEAR(10 * std::log10(strongest), 0, fraction == kOctave ? 0.5 : 0.1) << rate_hz << " " << label_hz;
        }
      }
    }
  }
}

TEST(BandBank, CrossPowersGiveGainAndLag) {
  const BandBank bank = BandBank::Build(kThird, 25'000, kCrossSpectrum).value();
  CrossBands powers(bank.Count());
  bank.Measure(Sine(bank, 25'000, 0, 1000), Sine(bank, 25'000, 0, 1000, 0.5, 30), powers);
  constexpr int kKilohertz = 40;
  EXPECT_NEAR(powers.first[kKilohertz], 1, 5e-4);
  EXPECT_NEAR(powers.second[kKilohertz], 0.25, 5e-4);
  EXPECT_NEAR(powers.magnitude[kKilohertz], 0.5, 5e-4);
  EXPECT_NEAR(powers.real[kKilohertz], 0.433, 5e-4);
  EXPECT_NEAR(powers.imaginary[kKilohertz], 0.25, 5e-4);
}

TEST(BandBank, OnlyBandsWhoseWindowsTouchAGapHaveNoValue) {
  const BandBank bank = BandBank::Build(kThird, 25'000, kSpectrum).value();
  DecadeBlocks blocks = Sine(bank, 25'000, 0, 5000);
  std::vector<float> whole(bank.Count()), after_gap(bank.Count());
  bank.Measure(blocks, whole);
  // The longest kernel of the decade begins with the block, and takes 1000 Hz for its 162 samples.
  const std::size_t history = blocks[0].size() - 2501;
  std::ranges::fill(blocks[0].first(history - 100), NAN);
  blocks[4].back() = INFINITY;
  bank.Measure(blocks, after_gap);
  for (const auto& [band, is_known] :
       {std::pair(0, false), {9, false}, {25, true}, {40, false}, {47, true}, {50, true}}) {
    if (is_known) {
      EXPECT_EQ(after_gap[band], whole[band]) << band;
    } else {
      EXPECT_TRUE(std::isnan(after_gap[band])) << band;
    }
  }
}

TEST(BandBank, BlocksHoldAStepAndTheLongestKernelUpToALimit) {
  DecadeBlocks blocks = BandBank::Build(kTwentyFourth, 25'000, kSpectrum)->NewBlocks();
  EXPECT_EQ(blocks[0].size(), 2500u + 1302 + 1);
  EXPECT_EQ(blocks[4].size(), 1302u + 1);

  const BandBank fast = BandBank::Build(kThird, 1e6, kSpectrum).value();
  blocks = Sine(fast, 1e6, 0, 40'000);
  EXPECT_EQ(blocks[0].size(), 55'000u);
  std::vector<float> powers(fast.Count());
  fast.Measure(blocks, powers);
  EXPECT_NEAR(powers[40], 1, 1e-3);
}

TEST(FilterFile, DamagedOrMissingFileGivesNoBank) {
  const QByteArray whole = platform::ReadWholeFile(BandBank::FilterFolder() + "trf.flt").value();
  const auto with_word = [&](int word, std::int32_t value) {
    QByteArray bytes = whole;
    qToLittleEndian(value, bytes.data() + 4 * word);
    return bytes;
  };
  constexpr int kFirstOffset = 2, kFirstLength = 2 + 26;
  EXPECT_EQ(qFromLittleEndian<std::int32_t>(whole.data()), 26);
  EXPECT_EQ(qFromLittleEndian<std::int32_t>(whole.data() + 4 * (kFirstLength + 4)), 162);  // the 1000 Hz band

  const QTemporaryDir folder;
  const auto build = [&] { return BandBank::Build(kThird, 25'000, kSpectrum, folder.path() + '/'); };
  EXPECT_FALSE(build());
  const QByteArray too_few = EncodeFilterFile(std::vector(12, BuildBandKernel(1000, 100)));
  for (const QByteArray& bytes :
       {whole.left(7), whole.chopped(1), with_word(0, 818), with_word(0, -2), with_word(1, -1),
        with_word(kFirstOffset, -1), with_word(kFirstOffset, INT32_MAX), with_word(kFirstLength, -1), too_few}) {
    ASSERT_TRUE(platform::ReplaceFile(folder.filePath("trf.flt"), bytes));
    EXPECT_FALSE(build());
  }
  ASSERT_TRUE(platform::ReplaceFile(folder.filePath("trf.flt"), whole));
  EXPECT_TRUE(build());
}

}  // namespace
}  // namespace qelora::analysis
