#include "analysis/octavespec/remote.h"

namespace qelora::octavespec {
namespace {

enum ResultKind { kBandCount = 1, kCurves = 2, kFrequencies = 3 };

analysis::Integration IntegrationOrNone(int code) {
  using enum analysis::Integration;
  const analysis::Integration integration{code};
  return integration >= kSecondDerivative && integration <= kDoubleIntegral ? integration : kNone;
}

/// Five curves one after another. One that is switched off is zeros.
std::vector<float> AllCurves(const std::vector<float>& frequencies_hz, const Result& result) {
  std::vector<float> values;
  for (const std::vector<float>* curve :
       {&result.levels, &frequencies_hz, &result.held.maximum, &result.held.minimum, &result.held.average}) {
    const std::size_t end = values.size() + frequencies_hz.size();
    values.insert(values.end(), curve->begin(), curve->end());
    values.resize(end);
  }
  return values;
}

}  // namespace

bool ChangeSettings(const unit::UnitCommand& command, Settings& settings) {
  const int number = command.Integer();
  switch (Command{command.code}) {
    case Command::kChannel:
      settings.ChooseChannel(number);
      return true;
    case Command::kAveragingTime:
      settings.averaging_s = command.value;
      return true;
    case Command::kInterval:
      settings.interval_s = command.value;
      return true;
    case Command::kYScale:
      settings.y_scale = analysis::YScale{number};
      return true;
    case Command::kFraction:
      settings.fraction = analysis::BandFraction{number};
      return true;
    case Command::kRepresentation:
      settings.representation = Representation{number};
      return true;
    case Command::kMaximumCurve:
      settings.maximum_curve = number > 0;
      return true;
    case Command::kMinimumCurve:
      settings.minimum_curve = number > 0;
      return true;
    case Command::kAverageCurve:
      settings.average_curve = number > 0;
      return true;
    case Command::kIntegration:
      settings.integration = IntegrationOrNone(number);
      return true;
    default:
      return false;
  }
}

bool Starts(Command command) {
  using enum Command;
  return command == kStart || command == kInterval || command == kMaximumCurve || command == kMinimumCurve ||
         command == kAverageCurve;
}

std::optional<unit::UnitResult> Answer(Command request, std::span<const double> frequencies_hz, const Result& result) {
  const std::vector<float> frequencies(frequencies_hz.begin(), frequencies_hz.end());
  switch (request) {
    case Command::kSendBandCount:
      return unit::UnitResult{kBandCount, {static_cast<float>(frequencies.size())}};
    case Command::kSendCurves:
      return unit::UnitResult{kCurves, AllCurves(frequencies, result)};
    case Command::kSendFrequencies:
      return unit::UnitResult{kFrequencies, frequencies};
    default:
      return std::nullopt;
  }
}

}  // namespace qelora::octavespec
