#include "dsp/wavelet/waveletview.h"

#include <algorithm>
#include <bit>
#include <utility>

namespace qelora::dsp {

int CCustomWaveletview::SetParams(int wavelet, int levels, bool inverse, int length) {
  inverse_ = inverse;
  requested_length_ = length;
  int flags = SelectWavelet(wavelet);
  levels_ = std::clamp(levels, 1, kMostLevels);
  if (length == kFreeLength) {
    level_limit_ = kMostLevels;
  } else {
    FitLength(length);
    levels_ = std::min(levels_, level_limit_);
  }
  if (levels_ != levels) flags |= kLevelsChanged;
  if (block_length_ != length) flags |= kLengthChanged;
  Rebuild();
  return flags;
}

int CCustomWaveletview::SelectWavelet(int wavelet) {
  wavelet_ = WaveletName(wavelet).empty() ? 0 : wavelet;
  filters_ = FiltersOfWavelet(wavelet_);
  return wavelet_ == wavelet ? 0 : kHaarTaken;
}

void CCustomWaveletview::SetLevels(int levels) {
  const int before = std::exchange(levels_, std::min({std::max(levels, 1), level_limit_, kMostLevels}));
  if (levels_ > before) SetBlockLength(requested_length_);
  if (levels_ != before) Rebuild();
}

void CCustomWaveletview::SetBlockLength(int length) {
  requested_length_ = length;
  if (length == kFreeLength) {
    block_length_ = kFreeLength;
    level_limit_ = kMostLevels;
  } else {
    FitLength(std::max(length, 1));
    OnLengthChanged();
  }
}

void CCustomWaveletview::FitLength(int length) {
  const int leaves = 1 << levels_;
  block_length_ = length < 0 ? leaves : (length / leaves + (length % leaves != 0)) * leaves;
  level_limit_ = static_cast<int>(std::bit_width(static_cast<unsigned>(block_length_)));
}

}  // namespace qelora::dsp
