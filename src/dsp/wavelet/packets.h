#pragma once

#include <span>
#include <vector>

#include "dsp/wavelet/packet_tree.h"
#include "dsp/wavelet/waveletview.h"

// Wavelet-packet transforms: SetParams, then Transform for each block. Leaf n is the n-th of 2^levels equal bands
// from 0 Hz to half the rate. Transform allocates nothing.

namespace qelora::dsp {

class CCustomPacketWaveletview : public CCustomWaveletview {
 public:
  void Rebuild() override;

  int leaf_count() const { return 1 << levels(); }
  /// The samples of one node for each block. That of level 0 is the block itself.
  virtual int NodeLength(int level) const;
  /// The coefficients that the last Transform gave for a band below leaf_count().
  std::span<const float> Leaf(int leaf) const { return tree_.Leaf(leaf); }

 protected:
  PacketTree tree_;
};

/// For a stream: consecutive blocks form one decomposition, and each gives a row of one value for every band.
class CTimePacketWaveletview final : public CCustomPacketWaveletview {
 public:
  /// A block is `leaf_length` * 2^levels samples. Returns kHaarTaken and kLevelsChanged.
  int SetParams(int wavelet, int levels, bool ignored, int leaf_length) override;
  void Rebuild() override;
  int NodeLength(int level) const override;

  /// Takes the first NodeLength(0) samples of `block`. False, with the row unchanged, when it has fewer, and before
  /// SetParams.
  bool Transform(std::span<const float> block);
  /// Forgets the blocks so far. False before SetParams.
  bool Reset();

  /// The first coefficient of each leaf.
  std::span<const float> row() const { return row_; }
  /// Whether the row holds magnitudes.
  void set_absolute_values(bool wanted) { absolute_values_ = wanted; }

 private:
  int leaf_length_ = 1;
  bool absolute_values_ = false;
  std::vector<float> row_;
};

/// For one block, which is taken as a period of its signal.
class COncePacketWaveletview final : public CCustomPacketWaveletview {
 public:
  /// Takes the requested length of `block`, padded with zeros. False when the nodes above the leaves are no longer
  /// than the filters less two taps.
  bool Transform(std::span<const float> block);

 private:
  void OnLengthChanged() override { Rebuild(); }
};

}  // namespace qelora::dsp
