#pragma once

#include <string_view>

#include "dsp/wavelet/filters.h"

namespace qelora::dsp {

/// The choice of a wavelet, a depth and a block length, which the transforms of packets.h share. No locks: nothing
/// may be changed while a transform runs.
class CCustomWaveletview {
 public:
  static constexpr int kMostLevels = 13;
  /// In place of a block length: any will do.
  static constexpr int kFreeLength = -1;

  /// The bits of a result, which say what was taken in place of the request.
  enum Flag { kHaarTaken = 1, kLevelsChanged = 2, kLengthChanged = 4 };

  virtual ~CCustomWaveletview() = default;

  /// Limits the depth to 1..kMostLevels and raises the length to a multiple of 2^levels; a length of 0 has no levels.
  /// Returns flags.
  virtual int SetParams(int wavelet, int levels, bool inverse, int length);

  /// Loads the filters, which a transform takes up at ReInitStates. Returns 0, or kHaarTaken for an unknown number.
  int SelectWavelet(int wavelet);
  /// Rebuilds when the depth changes.
  void SetLevels(int levels);
  void SetBlockLength(int length);
  /// Only recorded: there is no inverse transform.
  void SetInverse(bool wanted) { inverse_ = wanted; }

  /// Starts from rest with the present filters.
  void ReInitStates() { Rebuild(); }
  /// Sizes all that a transform needs for the present choice.
  virtual void Rebuild() {}

  static std::string_view GetWaveletName(int wavelet) { return WaveletName(wavelet); }

  /// kWaveletCount until one is chosen.
  int wavelet() const { return wavelet_; }
  const WaveletFilters& filters() const { return filters_; }
  int levels() const { return levels_; }
  int block_length() const { return block_length_; }
  int requested_length() const { return requested_length_; }
  bool inverse() const { return inverse_; }

 private:
  virtual void OnLengthChanged() {}

  /// Takes the least block length of whole leaves that holds `length`.
  void FitLength(int length);

  int wavelet_ = kWaveletCount;
  WaveletFilters filters_;
  int levels_ = 0;
  int level_limit_ = 0;  ///< The deepest tree that the block length allows.
  int block_length_ = 0;
  int requested_length_ = 0;
  bool inverse_ = false;
};

}  // namespace qelora::dsp
