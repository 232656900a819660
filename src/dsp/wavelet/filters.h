#pragma once

#include <string_view>
#include <vector>

namespace qelora::dsp {

/// Wavelets are known by their number, which the programs store: Haar, db1 to db10, sym1 to sym7, coif1 to coif5.
inline constexpr int kWaveletCount = 23;

/// The four filters of a wavelet, all of one length.
struct WaveletFilters {
  std::vector<float> decomposition_low;
  std::vector<float> decomposition_high;
  std::vector<float> reconstruction_low;
  std::vector<float> reconstruction_high;
};

/// Empty when there is no such wavelet.
std::string_view WaveletName(int wavelet);

/// `wavelet` is from 0 to kWaveletCount - 1.
WaveletFilters FiltersOfWavelet(int wavelet);

}  // namespace qelora::dsp
