#pragma once

#include <QString>
#include <optional>
#include <span>
#include <vector>

#include "analysis/bands/band_filter.h"
#include "analysis/bands/band_table.h"
#include "analysis/bands/decade_blocks.h"

namespace qelora::analysis {

/// The signal that the bank takes at a time.
inline constexpr double kBandStepSeconds = 0.1;

/// One step of two channels: each has a value for every band. See `BandCross`.
struct CrossBands {
  explicit CrossBands(std::size_t bands)
      : magnitude(bands), first(bands), second(bands), real(bands), imaginary(bands) {}

  std::vector<float> magnitude;
  std::vector<float> first;
  std::vector<float> second;
  std::vector<float> real;
  std::vector<float> imaginary;
};

/// Splits channels of one rate into fractional-octave bands. The same filters run over each of the server's decades,
/// so a low band takes few samples. It keeps nothing from step to step: a block brings its own history.
///
///   std::optional<BandBank> bank = BandBank::Build(fraction, rate_hz, BandUse::kSpectrum);
///   DecadeBlocks blocks = bank->NewBlocks();
///
///   // every kBandStepSeconds, with the blocks filled; `BandReader` fills them from the server
///   bank->Measure(blocks, powers);
class BandBank {
 public:
  /// Octaves and thirds take their kernels from a filter file in `folder`; empty when that cannot be read or lacks
  /// some. A rate that is not positive counts as `kKernelRateHz`.
  static std::optional<BandBank> Build(BandFraction fraction, double rate_hz, BandUse use,
                                       const QString& folder = FilterFolder());
  /// Where the filter files are installed.
  static QString FilterFolder();

  std::size_t Count() const { return bands_.size(); }
  /// One label for each band; see `BandFrequencies`.
  std::span<const double> Frequencies() const { return std::span(frequencies_hz_).first(Count()); }
  /// The labels and the closing coordinate, for a chart's `AltC`.
  std::vector<float> ChartCoordinates() const { return {frequencies_hz_.begin(), frequencies_hz_.end()}; }

  /// Zeroed blocks for one channel: a step and the longest kernel each, but at most 55000 samples.
  DecadeBlocks NewBlocks() const { return {block_lengths_, slack_}; }

  /// The mean square of each band in this step. The blocks come from `NewBlocks`. A band whose windows touch a sample
  /// that is not finite has no value: NaN.
  void Measure(const DecadeBlocks& blocks, std::span<float> powers) const;
  void Measure(const DecadeBlocks& first, const DecadeBlocks& second, CrossBands& powers) const;

 private:
  struct Band {
    int decade;
    int filter;
    Windows windows;
  };

  BandBank(BandFraction fraction, double rate_hz, BandUse use, std::span<const KernelPair> pairs);

  std::vector<double> frequencies_hz_;
  std::vector<BandFilter> filters_;
  std::vector<Band> bands_;
  std::array<int, DecadeBlocks::kCount> block_lengths_{};
  int slack_ = 0;
};

}  // namespace qelora::analysis
