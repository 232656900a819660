#pragma once

#include <QString>
#include <optional>
#include <span>

namespace qelora::crossspec {

/// The part of a spectrum that a Nyquist diagram shows: the lines above `from_hz`, up to `to_hz`.
struct NyquistBand {
  double from_hz = 0;
  double to_hz = 0;
  int first_line = 0;
  int line_count = 0;
  double line_hz = 0;  ///< From one line to the next.

  /// Of the band's line `index`, counted from 0.
  double FrequencyOf(int index) const { return (first_line + index) * line_hz; }

  /// The band's part of a curve. The line at half the rate is in no spectrum, so it may be short of `line_count`.
  std::span<const float> Cut(std::span<const float> curve) const;
};

/// The frequency axis of a spectrum, on which the user chooses a band.
struct BandScale {
  double half_rate_hz = 0;
  int block_length = 0;

  /// What is wrong with a typed start or end, in the user's words; empty when it will do.
  std::optional<QString> FaultOfStart(double from_hz) const;
  std::optional<QString> FaultOfEnd(double to_hz) const;
  /// The same for an end that must also lie above a start.
  std::optional<QString> FaultOfEnd(double to_hz, double from_hz) const;

  /// At least one line.
  NyquistBand Band(double from_hz, double to_hz) const;
  NyquistBand WholeBand() const { return Band(0, half_rate_hz); }

  bool operator==(const BandScale&) const = default;
};

/// A frequency as the band's boxes show it.
QString FrequencyText(double hz);

}  // namespace qelora::crossspec
