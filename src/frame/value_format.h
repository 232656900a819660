#pragma once

#include <QString>

/// How many digits a read-out shows.
namespace qelora::frame {

/// For a value whose size only the user's sensor decides: a thousandth of a volt must not read 0.00, nor ten volts in
/// millivolts 1e+004.
inline constexpr char kAnySize[] = "%.6g";

/// The cap on the digits of a meter's display, and on those of a chart's cursor read-out.
inline constexpr int kMeterDigits = 8;
inline constexpr int kChartDigits = 20;

struct Digits {
  int integer = 0;
  int decimals = 0;

  int Width() const { return integer + decimals; }
  /// Such as "%5.4f".
  QString Conversion() const;
  QString Format(double value) const;
};

/// The digits for values up to `largest` in steps of `resolution`: the decimal exponent of the first (1 when it is
/// negative), and `spare_decimals` more than the second needs; both exponents are cut toward zero. When together they
/// exceed `most`, the first is 1, as the largest value of a quotient tells nothing of the usual ones, and the second at
/// most that. A level that is not positive counts as 1.
Digits DigitsFor(double largest, double resolution, int most = kMeterDigits, int spare_decimals = 1);

/// Decimals by size: `fewest` above `top`, and one more for each decade below it, up to `most`.
struct DecimalLadder {
  double top;
  int fewest;
  int most;
  /// Whether a negative value counts by its magnitude; otherwise it gets `most` decimals.
  bool by_magnitude = false;
};

/// The value in a field of seven characters, with the decimals of its step of the ladder.
QString FormatByMagnitude(double value, const DecimalLadder& ladder);

/// Like `kAnySize`, for a value that changes before the user's eyes: it keeps its width, and a large one has no
/// exponent.
QString SixDigits(double value);

}  // namespace qelora::frame
