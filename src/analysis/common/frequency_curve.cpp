#include "analysis/common/frequency_curve.h"

#include <QDir>
#include <algorithm>
#include <cmath>

#include "dsp/arithmetic.h"
#include "platform/files.h"
#include "platform/numbers.h"
#include "server/pathctl/pathctl.h"

namespace qelora::analysis {
namespace {

/// Where a logarithmic axis begins.
constexpr double kLowestFrequencyHz = 0.0001;

double Position(double frequency_hz, FrequencyAxis axis) {
  return axis == FrequencyAxis::kLinear ? frequency_hz : std::log(std::max(frequency_hz, kLowestFrequencyHz));
}

QStringList ReadLines(const QString& path) {
  return platform::ReadTextLines(path, platform::TextEncoding::kUtf8).value_or(QStringList());
}

FrequencyCurve ParsePairs(const QStringList& lines) {
  const std::vector<double> numbers = platform::LeadingNumbers(lines.join('\n'));
  FrequencyCurve curve;
  for (std::size_t i = 0; i + 1 < numbers.size(); i += 2) curve.push_back({numbers[i], numbers[i + 1]});
  return curve;
}

double AmplitudeFactor(double value, bool in_decibels) {
  if (in_decibels) return std::pow(10, value / 20);
  return value > 0 ? value : 1;
}

}  // namespace

std::vector<float> SampleCurve(const FrequencyCurve& curve, std::span<const double> frequencies_hz,
                               FrequencyAxis axis) {
  std::vector<float> values;
  values.reserve(frequencies_hz.size());
  CurvePoint below;
  auto above = curve.begin();
  for (const double frequency_hz : frequencies_hz) {
    while (above != curve.end() && above->frequency_hz <= frequency_hz) below = *above++;
    double value = below.value;
    if (const double start = Position(below.frequency_hz, axis), at = Position(frequency_hz, axis);
        above != curve.end() && at > start) {
      value = std::lerp(below.value, above->value, (at - start) / (Position(above->frequency_hz, axis) - start));
    }
    values.push_back(static_cast<float>(value));
  }
  return values;
}

std::optional<FrequencyCurve> ReadNormFile(const QString& path) {
  FrequencyCurve curve = ParsePairs(ReadLines(path));
  if (curve.empty()) return std::nullopt;
  return curve;
}

std::vector<float> Correction::PowerFactors(std::span<const double> frequencies_hz, Straight straight) const {
  std::vector<float> factors;
  if (in_decibels && straight == Straight::kDecibels) {
    factors = SampleCurve(points, frequencies_hz);
    for (float& factor : factors) factor = static_cast<float>(AmplitudeFactor(factor, in_decibels));
  } else {
    FrequencyCurve amplitudes{{.frequency_hz = 0, .value = 1}};
    for (const auto& [frequency_hz, value] : points) {
      amplitudes.push_back({frequency_hz, AmplitudeFactor(value, in_decibels)});
    }
    factors = SampleCurve(amplitudes, frequencies_hz);
  }
  dsp::Square(factors);
  return factors;
}

Correction ReadCorrectionFile(const QString& name) {
  if (name.isEmpty()) return {};
  const QStringList lines = ReadLines(QDir(pathctl::CPathctlCtrl::Pathctl(pathctl::kDirCorrect)).filePath(name));
  if (!lines.value(0).contains("Файл поправки")) return {};
  const auto units =
      std::find_if(lines.begin() + 1, lines.end(), [](const QString& line) { return line.contains("Гц\t"); });
  if (units == lines.end()) return {};
  return {.points = ParsePairs({units + 1, lines.end()}), .in_decibels = units->contains("дБ")};
}

QString CorrectionRemark(const QString& name) {
  return name.isEmpty() || !ReadCorrectionFile(name).points.empty() ? "" : " (файл поправки не применен)";
}

}  // namespace qelora::analysis
