#include "measurements/psucontrol/psu_device.h"

#include <utility>

namespace qelora::psucontrol {
namespace {

template <typename Field>
bool StoreIf(bool acknowledged, Field& field, std::type_identity_t<Field> value) {
  if (acknowledged) field = value;
  return acknowledged;
}

}  // namespace

bool PsuDevice::Send(const Wish& wish) {
  PsuState& state = known_.state;
  const int value = static_cast<int>(wish.value);
  switch (wish.setting) {
    case Setting::kTracking:
      return StoreIf(link_.SetTracking(value), state.tracking, value);
    case Setting::kBeep:
      return StoreIf(link_.SetBeep(value), state.beep, value);
    case Setting::kDigitalSupply:
      return StoreIf(link_.SetDigitalSupply(DigitalSupply{value}), state.digital_supply, DigitalSupply{value});
    case Setting::kOutputs:
      outputs_in_doubt_ |= value != 0;
      if (!StoreIf(link_.SetOutputs(value), state.outputs, value)) return false;
      outputs_in_doubt_ = false;
      return true;
    default:
      return link_.SetLimit(static_cast<Quantity>(wish.setting), wish.value);
  }
}

bool PsuDevice::RefreshStatus() {
  const std::optional<unsigned> word = link_.QueryStatus();
  if (word) TakeStatus(*word);
  return word.has_value();
}

bool PsuDevice::Poll(const std::function<bool()>& gives_way) {
  Values readings{};
  for (const Quantity quantity : {kCurrent1, kCurrent2, kVoltage1, kVoltage2}) {
    const std::optional<float> reading = ReadSurely(quantity, gives_way);
    if (!reading) return false;
    readings[quantity] = *reading;
  }
  const auto ask_status = [&] { return gives_way() ? std::nullopt : link_.QueryStatus(); };
  const std::optional<unsigned> status = ask_status();
  const std::optional<unsigned> same_status = status ? ask_status() : std::nullopt;
  if (!same_status) return false;
  // After an answer too many, the first of the two is a reading.
  if (!HaveSameSwitches(*status, *same_status)) {
    link_.FallOutOfStep();
    return false;
  }
  known_.readings = readings;
  TakeStatus(*same_status);
  return true;
}

std::optional<float> PsuDevice::ReadSurely(Quantity quantity, const std::function<bool()>& gives_way) {
  constexpr int kMostQueries = 3;
  std::optional<float> last = known_.readings[quantity];
  for (int queries = 0; queries < kMostQueries && last; ++queries) {
    if (gives_way()) return std::nullopt;
    const std::optional<float> reading = link_.QueryReading(quantity);
    if (std::exchange(last, reading) == reading) break;
  }
  return last;
}

void PsuDevice::TakeStatus(unsigned word) {
  DecodeStatus(word, known_.state);
  known_.has_status = true;
  outputs_in_doubt_ = false;
}

}  // namespace qelora::psucontrol
