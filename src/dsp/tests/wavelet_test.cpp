#include <gmock/gmock.h>

#include "dsp/statistics.h"
#include "dsp/tests/judge.h"
#include "dsp/wavelet/packets.h"
#include "support/signals.h"

namespace qelora::dsp {
namespace {

constexpr int kDb4 = 4;

/// The rows of all whole blocks of `signal`, one after another.
std::vector<float> StreamedRows(CTimePacketWaveletview& stream, std::span<const float> signal) {
  std::vector<float> rows;
  for (; stream.Transform(signal); signal = signal.subspan(stream.NodeLength(0))) {
    rows.insert(rows.end(), stream.row().begin(), stream.row().end());
  }
  return rows;
}

TEST(WaveletPackets, StreamEqualsPyWaveletsForEveryFilter) {
  const std::vector<float> noise = test::GaussianNoise(2048);
  const std::vector<double> expected = Judge(noise, R"(
import pywt
def bank(low):
    high = [(-1) ** (n + 1) * tap for n, tap in enumerate(low[::-1])]
    return pywt.Wavelet(filter_bank=[low, high, low[::-1], high[::-1]])
wavelets = [bank([0.5, 0.5])] + [f'db{n}' for n in range(1, 11)]
wavelets += [bank(pywt.Wavelet(f'sym{n}').rec_lo) for n in range(4, 11)]
wavelets += [bank([0.22658427, 0.74568754, 0.60749161, -0.07716156, -0.12696913, 0.03858078])]
for wavelet in wavelets + [f'coif{n}' for n in range(2, 6)]:
    leaves = pywt.WaveletPacket(x, wavelet, 'zero', maxlevel=5).get_level(5, 'freq')
    results.append(np.array([leaf.data[:64] for leaf in leaves]).T.ravel()))");
  ASSERT_EQ(expected.size(), kWaveletCount * noise.size());

  CTimePacketWaveletview stream;
  EXPECT_FALSE(stream.Transform(noise));
  stream.SetParams(0, 2, false, 1);
  stream.SetLevels(5);
  for (int wavelet = 0; wavelet < kWaveletCount; ++wavelet) {
    stream.SelectWavelet(wavelet);
    stream.ReInitStates();
    const auto rows = std::span(expected).subspan(wavelet * noise.size(), noise.size());
    EXPECT_TRUE(AllNear(StreamedRows(stream, noise), rows, 1e-5 * MinMax(rows).Peak())) << WaveletName(wavelet);
  }
}

TEST(WaveletPackets, LeavesAscendInFrequency) {
  CTimePacketWaveletview stream;
  ASSERT_EQ(stream.SetParams(kDb4, 7, false, 1), 0);
  stream.set_absolute_values(true);
  StreamedRows(stream, std::vector<float>(10 * 128, -1));
  EXPECT_NEAR(stream.row()[0], 11.314, 1e-3);
  EXPECT_LT(MinMax(stream.row().subspan(1)).Peak(), 1e-5);
  ASSERT_TRUE(stream.Reset());
  EXPECT_EQ(MinMax(StreamedRows(stream, std::vector<float>(128))).Peak(), 0);

  for (std::size_t band = 0; band < 128; ++band) {
    stream.Reset();
    const std::vector<float> rows = StreamedRows(stream, test::SineBlock(40 * 128, (band + 0.5) / 256));
    std::vector<float> energies(128);
    for (std::size_t i = 8 * 128; i < rows.size(); ++i) energies[i % 128] += rows[i] * rows[i];
    EXPECT_EQ(Maximum(energies).index, band);
  }
}

TEST(WaveletPackets, SingleBlockEqualsTheSettledStreamOfItsRepeats) {
  std::vector<float> block = test::GaussianNoise(1024);
  COncePacketWaveletview once;
  EXPECT_EQ(once.SetParams(kDb4, 7, false, 1000), CCustomWaveletview::kLengthChanged);
  ASSERT_TRUE(once.Transform(test::UniformNoise(1000)));
  ASSERT_TRUE(once.Transform(block));

  std::fill(block.begin() + 1000, block.end(), 0);
  CTimePacketWaveletview stream;
  stream.SetParams(kDb4, 7, false, 8);
  for (int repeat = 0; repeat < 3; ++repeat) ASSERT_TRUE(stream.Transform(block));
  for (int leaf = 0; leaf < 128; ++leaf) {
    ASSERT_EQ(once.Leaf(leaf).size(), 8u);
    EXPECT_TRUE(AllNear(once.Leaf(leaf), stream.Leaf(leaf), 1e-5)) << leaf;
  }

  for (const auto& [length, taken] : {std::pair{0, false}, {384, false}, {385, true}}) {
    once.SetParams(kDb4, 7, false, length);
    EXPECT_EQ(once.Transform(block), taken) << length;
  }
}

TEST(WaveletPackets, FlagsTellWhatWasTakenInPlaceOfTheRequest) {
  const struct {
    int wavelet, levels, length;
    int flags, levels_taken, length_taken;
  } cases[] = {{4, 7, 256, 0, 7, 256}, {4, 7, 100, 4, 7, 128}, {4, 7, -5, 4, 7, 128},   {4, 7, 0, 2, 0, 0},
               {4, 7, -1, 4, 7, 0},    {23, 0, 2, 3, 1, 2},    {-1, 14, 1, 7, 13, 8192}};
  for (const auto& [wavelet, levels, length, flags, levels_taken, length_taken] : cases) {
    CCustomWaveletview choice;
    EXPECT_EQ(choice.SetParams(wavelet, levels, false, length), flags) << length;
    EXPECT_EQ(choice.wavelet(), flags & 1 ? 0 : wavelet);
    EXPECT_EQ(choice.levels(), levels_taken);
    EXPECT_EQ(choice.block_length(), length_taken);
  }

  COncePacketWaveletview once;
  once.SetParams(0, 2, false, 100);
  once.SetLevels(13);
  EXPECT_EQ(once.levels(), 7);
  EXPECT_EQ(once.NodeLength(0), 128);
  EXPECT_THAT(once.filters().reconstruction_high, testing::ElementsAre(1, -1));
  EXPECT_EQ(once.GetWaveletName(11), "sym1");
  EXPECT_EQ(once.GetWaveletName(23), "");
}

}  // namespace
}  // namespace qelora::dsp
