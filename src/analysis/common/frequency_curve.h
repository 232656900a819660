#pragma once

#include <QString>
#include <optional>
#include <span>
#include <vector>

/// Norm and correction files; see docs/formats/norm-and-correction.md.
namespace qelora::analysis {

struct CurvePoint {
  double frequency_hz = 0;
  double value = 0;
};

/// Points at rising frequencies. The curve comes from the value 0 at 0 Hz, and holds its last value for ever.
using FrequencyCurve = std::vector<CurvePoint>;

/// On which frequency axis the curve is straight between two points.
enum class FrequencyAxis { kLinear, kLogarithmic };

/// The curve's values at rising frequencies.
std::vector<float> SampleCurve(const FrequencyCurve& curve, std::span<const double> frequencies_hz,
                               FrequencyAxis axis = FrequencyAxis::kLinear);

/// Empty when the file cannot be read or begins with no pair of numbers.
std::optional<FrequencyCurve> ReadNormFile(const QString& path);

/// A channel's frequency response correction. Without points it changes nothing.
struct Correction {
  /// What is straight between two points of a correction in decibels.
  enum class Straight { kFactor, kDecibels };

  FrequencyCurve points = {};
  bool in_decibels = false;

  /// The factors by which the powers at these rising frequencies are multiplied.
  std::vector<float> PowerFactors(std::span<const double> frequencies_hz, Straight straight) const;
};

/// Reads the file that a channel's `AFCH` names; a bare name is looked for in the folder of corrections. No name, no
/// file and a file of another kind all give no points.
Correction ReadCorrectionFile(const QString& name);

/// What a window's title adds to the name of a channel whose `AFCH` names a file that corrects nothing.
QString CorrectionRemark(const QString& name);

}  // namespace qelora::analysis
