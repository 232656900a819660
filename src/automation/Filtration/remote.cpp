#include "automation/Filtration/remote.h"

#include "platform/text.h"

namespace qelora::filtration {

std::optional<RemoteTarget> RemoteTarget::Of(int code) {
  constexpr int kCodesOfFilter = 10;
  constexpr int kCodesOfBank = kMostFilters * kCodesOfFilter;
  constexpr int kLastCode = 2008;
  if (code < kCodesOfFilter || code > kLastCode) return std::nullopt;
  const int number = code - kCodesOfFilter;
  const int digit = number % kCodesOfFilter;
  // The second bank of codes repeats the first, but for the two first digits.
  const bool is_weighting = number >= kCodesOfBank && digit <= kMode;
  return RemoteTarget{number % kCodesOfBank / kCodesOfFilter,
                      static_cast<Field>(is_weighting ? kWeightingOn + digit : digit)};
}

void RemoteTarget::Write(const unit::UnitCommand& command, Settings& settings) const {
  FilterRecord& record = settings.filters[filter];
  Stages& stages = record.stages;
  const bool on = command.value != 0;
  switch (field) {
    case kChannel:
      record.channel = command.Integer();
      record.channel_id = frame::kUnknownChannelId;
      break;
    case kMode:  // A host counts differentiations up from linear.
      stages.mode = command.Integer() == 0   ? Mode::kLinear
                    : command.Integer() == 2 ? Mode::kDoubleDifferentiation
                                             : Mode{command.Integer()};
      break;
    case kHighPassOn:
      stages.high_pass_on = on;
      break;
    case kHighPassHz:
      stages.high_pass_hz = command.value;
      break;
    case kLowPassOn:
      stages.low_pass_on = on;
      break;
    case kLowPassHz:
      stages.low_pass_hz = command.value;
      break;
    case kEnvelopeOn:
      stages.envelope_on = on;
      break;
    case kEnvelopeMs:
      stages.envelope_time_s = command.value / 1000;
      break;
    case kAskIdentity:
      break;
    case kName:
      platform::WriteField(record.name, command.text);
      break;
    case kWeightingOn:
      stages.weighting_on = on;
      break;
    case kWeightingKind:
      stages.weighting_kind = dsp::WeightingKind{command.Integer()};
      break;
  }
}

}  // namespace qelora::filtration
