#pragma once

#include <span>
#include <vector>

#include "dsp/wavelet/packets.h"

namespace qelora::waveletview {

/// Makes one row of every 2^levels samples: a zero, and then the magnitude of each band from the lowest up.
class Scalogram {
 public:
  Scalogram(int wavelet, int levels);

  int Bands() const { return transform_.leaf_count(); }
  int RowLength() const { return Bands() + 1; }

  /// The rows, end to end, of samples that follow those of the last call. Their number is a multiple of `Bands`.
  std::vector<float> Rows(std::span<const float> samples);
  /// For samples that do not follow the last ones.
  void Reset() { transform_.Reset(); }

 private:
  dsp::CTimePacketWaveletview transform_;
};

}  // namespace qelora::waveletview
