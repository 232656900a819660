#pragma once

namespace qelora::histview {

/// The finest resolution that the histogram tells apart.
inline constexpr int kMostBits = 20;

/// The resolution of a channel in bits, at most `kMostBits`; with a fraction when its steps are no power of two.
double ResolutionBits(float max_level, float min_level);

/// The columns of a histogram, which together cover a channel's whole range.
struct Axis {
  /// Columns of `step` of the channel's units; `step` is at least 2^-20 of `max_level`.
  static Axis ByVoltage(float max_level, float min_level, float step);
  /// Columns of 2^(`step_bits` - 1) converter codes.
  static Axis ByCodes(float max_level, float min_level, float step_bits);

  /// What lies beyond the range falls into the outermost columns.
  int ColumnOf(float sample) const;
  /// In the axis's units: the channel's, or codes.
  double Width() const { return 2 * half_range / columns; }
  /// In the channel's units, also where the axis has codes.
  double WidthInUnits() const { return 2.0 * max_level / columns; }
  /// A column is named by its left edge. In columns from the middle of the axis.
  int Offset(int column) const { return column - columns / 2; }
  /// What samples are in the mean that have this mean offset.
  double ValueAt(double offset) const;

  int columns = 1;
  /// The axis runs from minus this to this.
  double half_range = 1;
  /// The width that was asked for, from which the host's abscissae are made.
  double nominal_width = 2;
  float max_level = 1;
  float min_level = 0;

  bool operator==(const Axis&) const = default;
};

}  // namespace qelora::histview
