#include "analysis/crossspec/remote.h"

#include <algorithm>

#include "analysis/common/validation.h"

namespace qelora::crossspec {
namespace {

using analysis::Quantity;
using analysis::WindowKind;

/// The kind of every answer but the curves that `kSendAll` brings.
constexpr int kPlainResult = 0;

// The kinds of those curves.
constexpr int kModulusResult = 1;
constexpr struct {
  int result;
  WindowKind graph;
  Quantity quantity;
} kGraphResults[] = {
    {2, WindowKind::kRealGraph, Quantity::kReal},         {3, WindowKind::kImaginaryGraph, Quantity::kImaginary},
    {4, WindowKind::kPhaseGraph, Quantity::kPhase},       {5, WindowKind::kCoherenceGraph, Quantity::kCoherence},
    {6, WindowKind::kResponseGraph, Quantity::kResponse},
};

template <typename Field>
bool Set(Field& field, auto value) {
  field = static_cast<Field>(value);
  return true;
}

}  // namespace

bool ChangeSettings(const unit::UnitCommand& command, Settings& settings) {
  const int value = command.Integer();
  switch (Command{command.code}) {
    case Command::kFirstChannel:
      return Set(settings.channels[0], value);
    case Command::kSecondChannel:
      return Set(settings.channels[1], value);
    case Command::kRange:
      return Set(settings.decade, value);
    case Command::kAveragingTime:
      return Set(settings.averaging_s, std::clamp(command.value, 0.0, kLongestAveragingSeconds));
    case Command::kTransform:
      return Set(settings.transform, value);
    case Command::kWindow:
      return Set(settings.window, analysis::ListedWindow(value));
    case Command::kIntegration:
      return Set(settings.integration, value);
    case Command::kAveraging:
      return Set(settings.averaging, value);
    case Command::kBlockLength:
      return Set(settings.block_length, std::min(value, kLongestChosenBlock));
    case Command::kRealGraph:
      return Set(settings.open.real_graph, value > 0);
    case Command::kImaginaryGraph:
      return Set(settings.open.imaginary_graph, value > 0);
    case Command::kPhaseGraph:
      return Set(settings.open.phase_graph, value > 0);
    case Command::kCoherenceGraph:
      return Set(settings.open.coherence_graph, value > 0);
    case Command::kResponseGraph:
      return Set(settings.open.response_graph, value > 0);
    default:
      return false;
  }
}

std::vector<unit::UnitResult> Answer(Command request, const analysis::CrossSpectrum& spectrum,
                                     std::span<const double> frequencies_hz, const FloatingWindows& windows) {
  if (request == Command::kSendLineCount) return {{kPlainResult, {static_cast<float>(spectrum.Points())}}};
  if (request == Command::kSendModulus) return {{kPlainResult, windows.Curve(spectrum, Quantity::kLevel)}};
  if (request != Command::kSendFrequencies && request != Command::kSendAll) return {};

  std::vector<unit::UnitResult> results{{kPlainResult, {frequencies_hz.begin(), frequencies_hz.end()}}};
  if (request == Command::kSendFrequencies) return results;
  results.push_back({kModulusResult, windows.Curve(spectrum, Quantity::kLevel)});
  for (const auto& [result, graph, quantity] : kGraphResults) {
    if (windows.Find(graph)) results.push_back({result, windows.Curve(spectrum, quantity)});
  }
  return results;
}

}  // namespace qelora::crossspec
