#include "analysis/crossoctave/remote.h"

namespace qelora::crossoctave {

bool ChangeSettings(const unit::UnitCommand& command, Settings& settings) {
  using enum Command;
  const Command code{command.code};
  const int number = command.Integer();
  if (code == kFirstChannel || code == kSecondChannel) {
    settings.channels[code == kSecondChannel] = number;
  } else if (code == kAveragingTime) {
    settings.averaging_s = command.value;
  } else if (code == kFraction) {
    settings.fraction = analysis::BandFraction{number};
  } else if (code == kYScale) {
    settings.y_scale = analysis::YScale{number};
  } else if (code >= kRealGraph && code <= kCoherenceGraph) {
    settings.open.graphs[command.code - static_cast<int>(kRealGraph)] = number > 0;
  } else {
    return false;
  }
  return true;
}

std::vector<float> Answer(Command request, std::span<const double> frequencies_hz, const Result& result,
                          const Presentation& presentation) {
  using enum analysis::Quantity;
  switch (request) {
    case Command::kSendBandCount:
      return {static_cast<float>(frequencies_hz.size())};
    case Command::kSendAll: {
      std::vector<float> values(frequencies_hz.begin(), frequencies_hz.end());
      for (const analysis::Quantity quantity : kQuantities) {
        const std::vector<float> curve = result.Curve(quantity, presentation);
        values.insert(values.end(), curve.begin(), curve.end());
      }
      return values;
    }
    case Command::kSendFrequencies:
      return {frequencies_hz.begin(), frequencies_hz.end()};
    case Command::kSendLevels:
      return result.Curve(kLevel, presentation);
    case Command::kSendRealPart:
      return result.Curve(kReal, presentation);
    case Command::kSendImaginaryPart:
      return result.Curve(kImaginary, presentation);
    default:
      return {};
  }
}

}  // namespace qelora::crossoctave
