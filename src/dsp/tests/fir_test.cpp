#include "dsp/fir.h"

#include "dsp/tests/judge.h"
#include "support/signals.h"

namespace qelora::dsp {
namespace {

TEST(Fir, LowPassEqualsScipys) {
  std::vector<float> actual;
  const auto design = [&](double cutoff, std::size_t length, WindowKind window) {
    std::ranges::copy(FirLowPass(cutoff, length, window), std::back_inserter(actual));
  };
  for (const double cutoff : {0.0004, 0.1, 0.4999}) design(cutoff, 256, WindowKind::kBlackmanStandard);
  design(0.2, 31, WindowKind::kHamming);
  EXPECT_TRUE(AllNear(actual, Judge({}, R"(
from scipy.signal import firwin
results += [firwin(256, cutoff, window='blackman', fs=1) for cutoff in (0.0004, 0.1, 0.4999)]
results.append(firwin(31, 0.2, window='hamming', fs=1)))"),
                      1e-6));

  for (const double cutoff : {0.0, 0.51, std::nan("")}) EXPECT_TRUE(FirLowPass(cutoff, 256, WindowKind::kHann).empty());
}

TEST(Fir, FiltersEachBlockFromRest) {
  const std::vector<float> input = test::UniformNoise(1000);
  BlockFir filter{std::span(input).last(37)};
  std::vector<float> actual;
  for (const std::size_t length : {1000, 0, 20, 500}) {
    std::vector<float> block(input.begin(), input.begin() + length);
    filter.Filter(block, block);
    actual.insert(actual.end(), block.begin(), block.end());
  }
  EXPECT_TRUE(AllNear(actual, Judge(input, "results += [np.convolve(x, x[-37:])[:n] for n in (1000, 20, 500)]"), 1e-5));
}

}  // namespace
}  // namespace qelora::dsp
