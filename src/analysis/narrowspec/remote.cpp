#include "analysis/narrowspec/remote.h"

#include "analysis/common/validation.h"

namespace qelora::narrowspec {
namespace {

/// The kinds of the results of `kSendCurves`. Any other request's result has the request's code.
enum CurveKind { kFrequencies, kSpectrum, kMaximum, kAverage };

/// Hosts expect the upper edges of the steps that the chart draws: the first is one line above 0 Hz.
std::vector<float> UpperEdges(const SpectrumPlan& plan) {
  std::vector<float> edges_hz(plan.Lines());
  for (int line = 0; line < plan.Lines(); ++line) edges_hz[line] = static_cast<float>((line + 1) * plan.LineStepHz());
  return edges_hz;
}

}  // namespace

std::optional<AfterChange> ChangeSettings(const unit::UnitCommand& command, Settings& settings) {
  using enum AfterChange;
  const int number = command.Integer();
  const auto set = []<typename Field>(Field& field, auto value, AfterChange after) {
    field = static_cast<Field>(value);
    return after;
  };

  switch (Command{command.code}) {
    case Command::kChannel:
      settings.ChooseChannel(number);
      return kGoOn;
    case Command::kFirstChannel:
      settings.ChooseChannel(0);
      return kGoOn;
    case Command::kApply:
      return kGoOn;
    case Command::kAveragingTime:
      return set(settings.averaging_s, command.value, kGoOn);
    case Command::kRepresentation:
      return set(settings.representation, number, kGoOn);
    case Command::kMedianFilter:
      return set(settings.median_filter, number > 0, kGoOn);
    case Command::kHideNorm:
      return set(settings.norm_curve, false, kGoOn);
    case Command::kDecade:
      return set(settings.decade, number, kRestartIfRunning);
    case Command::kLength:
      return set(settings.length, number, kRestartIfRunning);
    case Command::kTransform:
      return set(settings.transform, number, kRestartIfRunning);
    case Command::kWindow:
      return set(settings.window, analysis::ListedWindow(number), kRestartIfRunning);
    case Command::kIntegration:
      return set(settings.integration, number, kRestartIfRunning);
    case Command::kYScale:
      return set(settings.y_scale, number, kRestartIfRunning);
    case Command::kMaximumCurve:
      return set(settings.maximum_curve, number > 0, kStart);
    case Command::kAverageCurve:
      return set(settings.average_curve, number > 0, kStart);
    case Command::kInterval:
      return set(settings.interval_s, command.value, kStart);
    default:
      return std::nullopt;
  }
}

std::vector<unit::UnitResult> Answer(Command request, const SpectrumPlan& plan, const Snapshot& snapshot) {
  const int kind = static_cast<int>(request);
  switch (request) {
    case Command::kSendLength:
      return {{kind, {static_cast<float>(plan.length)}}};
    case Command::kSendFrequencies:
      return {{kind, UpperEdges(plan)}};
    case Command::kSendSpectrum:
      return {{kind, snapshot.levels}};
    case Command::kSendCurves: {
      std::vector<unit::UnitResult> curves{{kFrequencies, UpperEdges(plan)},
                                           {kSpectrum, snapshot.levels},
                                           {kMaximum, snapshot.held.maximum},
                                           {kAverage, snapshot.held.average}};
      std::erase_if(curves, [](const unit::UnitResult& curve) { return curve.values.empty(); });
      return curves;
    }
    default:
      return {};
  }
}

analysis::FrequencyCurve NormFromLevels(std::span<const float> levels, const SpectrumPlan& plan) {
  analysis::FrequencyCurve norm;
  for (std::size_t line = 0; line < levels.size(); ++line) norm.push_back({line * plan.LineStepHz(), levels[line]});
  return norm;
}

}  // namespace qelora::narrowspec
