#pragma once

#include <array>

namespace qelora::tfspectrum {

struct Resolution {
  float nominal_hz;
  /// Of the frequencies in the read-outs.
  int decimals;
};
inline constexpr std::array<Resolution, 7> kResolutions{
    {{0.1f, 4}, {0.05f, 4}, {0.025f, 4}, {0.01f, 5}, {0.005f, 5}, {0.0025f, 5}, {0.001f, 6}}};

/// The most baseband samples that are kept. A longer transform never gets its first row.
inline constexpr int kHistoryCapacity = 80'000;

/// The sizes of a zoom on `band_hz` to either side of `centre_hz`.
struct Geometry {
  double input_rate_hz = 0;
  double centre_hz = 0;
  double band_hz = 0;
  double nominal_resolution_hz = 0;

  double BasebandRateHz() const { return 4 * band_hz; }
  /// The input samples that make one baseband sample.
  int DemodulatorLength() const { return static_cast<int>(1.5 * input_rate_hz / band_hz); }

  /// The baseband rate over a power of two: below the nominal resolution, and above about half of it.
  double BinWidthHz() const;
  /// The time in which a hundred rows are made, in baseband samples and in seconds.
  int WindowLength() const;
  double WindowSeconds() const { return 0.25 / BinWidthHz(); }
  static constexpr int kRowsInWindow = 100;
  double RowStepSeconds() const { return WindowSeconds() / kRowsInWindow; }

  /// The baseband samples that make one row.
  int TransformLength() const;
  bool GivesRows() const { return TransformLength() <= kHistoryCapacity; }
  /// A row is the middle three quarters of the transform.
  int RowLength() const { return TransformLength() - TransformLength() / 4; }
  double FirstColumnHz() const { return centre_hz - 0.75 * band_hz + BinWidthHz(); }
  double LastColumnHz() const { return centre_hz + 0.75 * band_hz; }

  bool operator==(const Geometry&) const = default;
};

}  // namespace qelora::tfspectrum
