#pragma once

#include <cstddef>
#include <span>
#include <vector>

#include "dsp/wavelet/filters.h"

namespace qelora::dsp {

/// A full tree of wavelet packets. Each node splits its samples into a low and a high band at half the rate,
/// y[k] = the sum of h[j] * x[2k + 1 - j], and leaf n is the n-th of equal bands from 0 Hz to half the rate.
class PacketTree {
 public:
  /// What a node takes for the samples before its block.
  enum class History {
    kCarried,   ///< The end of the blocks before, so that they form one signal; zeros at first.
    kPeriodic,  ///< The end of the block itself.
  };

  /// A tree that decomposes nothing.
  PacketTree() = default;
  /// `block_length` is a multiple of 2^levels.
  PacketTree(const WaveletFilters& filters, int levels, std::size_t block_length);

  /// Fills the leaves from `block`, which is cut or padded with zeros to the tree's length. Allocates nothing. False
  /// for a tree of no length, and for a periodic block that leaves a node no longer than its history.
  bool Decompose(std::span<const float> block, History history);

  /// The coefficients of one band.
  std::span<const float> Leaf(std::size_t leaf) const;

 private:
  /// The nodes of one level in a row: of each its history, then its samples.
  struct Level {
    std::size_t history;
    std::size_t length;
    std::vector<float> values;

    std::span<float> Node(std::size_t node) {
      return std::span(values).subspan(node * (history + length), history + length);
    }
    std::span<float> Samples(std::size_t node) { return Node(node).last(length); }
  };

  void Split(Level& parents, std::size_t node, Level& children, History history);

  std::vector<float> reversed_low_;
  std::vector<float> reversed_high_;
  std::vector<Level> levels_;
};

}  // namespace qelora::dsp
