#include "analysis/crossspec/remote.h"

#include <algorithm>
#include <vector>

namespace qelora::crossspec {
namespace {

using analysis::Quantity;
using analysis::WindowKind;

/// The kinds of the results that `kSendAll` brings. Every other request is answered with kind 0.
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

bool SetParameter(Settings& settings, const unit::UnitCommand& command) {
  const int value = command.Integer();
  switch (command.code) {
    case kSetFirstChannel:
      return Set(settings.channels[0], value);
    case kSetSecondChannel:
      return Set(settings.channels[1], value);
    case kSetRange:
      return Set(settings.decade, value);
    case kSetAveragingTime:
      return Set(settings.averaging_s, std::clamp(command.value, 0.0, kLongestAveragingSeconds));
    case kSetTransform:
      return Set(settings.transform, value);
    case kSetWindow:
      return Set(settings.window, std::clamp(value, 0, static_cast<int>(dsp::WindowKind::kBlackmanStandard)));
    case kSetIntegration:
      return Set(settings.integration, value);
    case kSetAveraging:
      return Set(settings.averaging, value);
    case kSetBlockLength:
      return Set(settings.block_length, std::min(value, kLongestChosenBlock));
    case kOpenRealGraph:
      return Set(settings.open.real_graph, value > 0);
    case kOpenImaginaryGraph:
      return Set(settings.open.imaginary_graph, value > 0);
    case kOpenPhaseGraph:
      return Set(settings.open.phase_graph, value > 0);
    case kOpenCoherenceGraph:
      return Set(settings.open.coherence_graph, value > 0);
    case kOpenResponseGraph:
      return Set(settings.open.response_graph, value > 0);
    default:
      return false;
  }
}

void AnswerUnitRequest(unit::CDUnit& unit, RemoteCode request, const analysis::CrossSpectrum& spectrum,
                       std::span<const double> frequencies_hz, const FloatingWindows& windows) {
  if (request == kSendLineCount) unit.SendResult(static_cast<float>(spectrum.Points()));
  if (request == kSendModulus) unit.SendResults(windows.Curve(spectrum, Quantity::kLevel));
  if (request == kSendFrequencies || request == kSendAll) {
    unit.SendResults(std::vector<float>(frequencies_hz.begin(), frequencies_hz.end()));
  }
  if (request != kSendAll) return;
  unit.SendResults(windows.Curve(spectrum, Quantity::kLevel), kModulusResult);
  for (const auto& [result, graph, quantity] : kGraphResults) {
    if (windows.Find(graph)) unit.SendResults(windows.Curve(spectrum, quantity), result);
  }
}

}  // namespace qelora::crossspec
