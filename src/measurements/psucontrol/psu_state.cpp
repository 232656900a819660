#include "measurements/psucontrol/psu_state.h"

#include <algorithm>
#include <cmath>

#include "frame/settings_block.h"
#include "platform/files.h"
#include "server/pathctl/suite_files.h"

namespace qelora::psucontrol {
namespace {

enum StatusBit {
  kLimitsCurrent1 = 0,
  kLimitsCurrent2 = 1,
  kSecondTracking = 2,
  kTracking = 3,
  kDigitalOn = 4,
  kDigitalLow = 5,
  kOutputs = 6,
  kFlag7 = 7,
  kFlag8 = 8,
  kBeep = 9,
  kFlag10 = 10,
};

template <typename Switch>
void OffUnlessUpTo(Switch& value, Switch highest) {
  if (value < Switch{} || value > highest) value = {};
}

}  // namespace

float WithinRange(Quantity quantity, double value) {
  const auto [lowest, highest] = kRanges[quantity];
  return std::isnan(value) ? 0 : static_cast<float>(std::clamp<double>(value, lowest, highest));
}

void DecodeStatus(unsigned word, PsuState& state) {
  const auto bit = [word](StatusBit position) -> std::int32_t { return word >> position & 1; };
  state.limits_current[0] = bit(kLimitsCurrent1);
  state.limits_current[1] = bit(kLimitsCurrent2);
  // The second kind of tracking without tracking means nothing.
  if (bit(kTracking) || !bit(kSecondTracking)) state.tracking = bit(kTracking) + bit(kSecondTracking);
  state.digital_supply = !bit(kDigitalOn)   ? DigitalSupply::kOff
                         : bit(kDigitalLow) ? DigitalSupply::k3V3
                                            : DigitalSupply::k5V;
  state.outputs = bit(kOutputs);
  state.flag7 = bit(kFlag7);
  state.flag8 = bit(kFlag8);
  state.beep = bit(kBeep);
  state.flag10 = bit(kFlag10);
}

bool HaveSameSwitches(unsigned word, unsigned other) {
  constexpr unsigned kSwitches =
      1u << kSecondTracking | 1u << kTracking | 1u << kDigitalOn | 1u << kDigitalLow | 1u << kOutputs | 1u << kBeep;
  return (word & kSwitches) == (other & kSwitches);
}

QString StateFilePath() {
  return pathctl::ConfigPath("psucontrol.cfg");
}

std::optional<PsuState> LoadStateFile() {
  const std::optional<QByteArray> bytes = platform::ReadWholeFile(StateFilePath());
  if (!bytes || bytes->size() < qsizetype{sizeof(PsuState)}) return std::nullopt;
  auto state = frame::FromBytes<PsuState>(*bytes);
  OffUnlessUpTo(state.tracking, 2);
  OffUnlessUpTo(state.digital_supply, DigitalSupply::k5V);
  OffUnlessUpTo(state.outputs, 1);
  OffUnlessUpTo(state.beep, 1);
  return state;
}

bool SaveStateFile(const PsuState& state) {
  return platform::ReplaceFile(StateFilePath(), frame::ToBytes(state));
}

}  // namespace qelora::psucontrol
