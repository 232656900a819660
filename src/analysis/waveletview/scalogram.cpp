#include "analysis/waveletview/scalogram.h"

#include <algorithm>

namespace qelora::waveletview {

Scalogram::Scalogram(int wavelet, int levels) {
  transform_.SetParams(wavelet, levels, false, 1);
  transform_.set_absolute_values(true);
}

std::vector<float> Scalogram::Rows(std::span<const float> samples) {
  std::vector<float> rows(samples.size() / Bands() * RowLength());
  for (auto row = rows.begin(); row != rows.end(); row += RowLength()) {
    transform_.Transform(samples);
    std::ranges::copy(transform_.row(), row + 1);
    samples = samples.subspan(Bands());
  }
  return rows;
}

}  // namespace qelora::waveletview
