#include "measurements/psucontrol/psu_device.h"

#include <algorithm>

namespace qelora::psucontrol {
namespace {

constexpr Values kDefaultLimits{10, -10, 1, 1};

template <typename Field>
bool StoreIf(bool acknowledged, Field& field, std::type_identity_t<Field> value) {
  if (acknowledged) field = value;
  return acknowledged;
}

}  // namespace

bool PsuDevice::SetOutputs(bool on) {
  if (on && !RepeatOwedLimits()) return false;
  outputs_in_doubt_ = !StoreIf(link_.SetOutputs(on), state_.outputs, on);
  return !outputs_in_doubt_;
}

bool PsuDevice::SetBeep(bool on) {
  return StoreIf(link_.SetBeep(on), state_.beep, on);
}

bool PsuDevice::SetTracking(int mode) {
  return StoreIf(link_.SetTracking(mode), state_.tracking, mode);
}

bool PsuDevice::SetDigitalSupply(DigitalSupply kind) {
  return StoreIf(link_.SetDigitalSupply(kind), state_.digital_supply, kind);
}

bool PsuDevice::SetLimit(Quantity quantity, double value) {
  const float limit = WithinRange(quantity, value);
  if (!link_.SetLimit(quantity, limit)) {
    owed_limits_[quantity] = limit;
    return false;
  }
  owed_limits_[quantity].reset();
  acknowledged_.set(quantity);
  state_.limits[quantity] = limit;
  return true;
}

bool PsuDevice::SetLimits(const Values& limits) {
  bool all_acknowledged = true;
  for (const Quantity quantity : kQuantities) all_acknowledged &= SetLimit(quantity, limits[quantity]);
  return all_acknowledged;
}

bool PsuDevice::RefreshStatus() {
  const std::optional<unsigned> word = link_.QueryStatus();
  if (!word) return false;
  DecodeStatus(*word, state_);
  has_status_ = true;
  outputs_in_doubt_ = false;
  return true;
}

bool PsuDevice::PollReadings() {
  bool all_answered = true;
  for (const Quantity quantity : {kCurrent1, kCurrent2, kVoltage1, kVoltage2}) {
    const std::optional<float> reading = link_.QueryReading(quantity);
    all_answered &= StoreIf(reading.has_value(), readings_[quantity], reading.value_or(0));
  }
  // The status is asked for twice, and the second answer counts.
  all_answered &= link_.QueryStatus().has_value();
  if (RefreshStatus() && all_answered) return true;
  // A supply that was switched off meanwhile may have forgotten its limits.
  for (const Quantity quantity : kQuantities) {
    if (acknowledged_[quantity] && !owed_limits_[quantity]) owed_limits_[quantity] = state_.limits[quantity];
  }
  return false;
}

void PsuDevice::ApplyState(const PsuState& wanted) {
  SetTracking(wanted.tracking);
  SetDigitalSupply(wanted.digital_supply);
  if (!wanted.outputs) SetOutputs(false);
  SetBeep(wanted.beep);
  if (SetLimits(wanted.limits) && wanted.outputs) SetOutputs(true);
  RefreshStatus();
}

void PsuDevice::LoadDefaults() {
  SetOutputs(false);
  SetBeep(true);
  SetLimits(kDefaultLimits);
  RefreshStatus();
}

bool PsuDevice::RepeatOwedLimits() {
  return std::ranges::all_of(kQuantities, [this](Quantity quantity) {
    return !owed_limits_[quantity] || SetLimit(quantity, *owed_limits_[quantity]);
  });
}

}  // namespace qelora::psucontrol
