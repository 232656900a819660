#pragma once

#include <QString>
#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>

namespace qelora::psucontrol {

/// What the supply measures and limits, in the order of the state file, the host's commands and its report.
enum Quantity { kVoltage1, kVoltage2, kCurrent1, kCurrent2 };
inline constexpr std::array kQuantities{kVoltage1, kVoltage2, kCurrent1, kCurrent2};

/// Volts and amperes by `Quantity`. Output 2 is the negative one, and so are its voltages.
using Values = std::array<float, kQuantities.size()>;

struct Range {
  float lowest;
  float highest;
};
inline constexpr Range kRanges[] = {{0, 32}, {-32, 0}, {0, 3}, {0, 3}};

/// The nearest value in the quantity's range; 0 for NaN.
float WithinRange(Quantity quantity, double value);

enum class DigitalSupply : std::int32_t { kOff, k3V3, k5V };

/// The supply's last known state, and the content of the state file.
struct PsuState {
  std::int32_t limits_current[2] = {};  ///< For each output: 0 in constant voltage, 1 in constant current.
  std::int32_t tracking = 0;            ///< With 1 or 2, output 2 follows output 1.
  DigitalSupply digital_supply = DigitalSupply::kOff;
  std::int32_t outputs = 0;
  std::int32_t flag7 = 0;  ///< The flags are bits of the status word that are only reported.
  std::int32_t flag8 = 0;
  std::int32_t beep = 0;
  std::int32_t flag10 = 0;
  Values limits = {};

  bool operator==(const PsuState&) const = default;
};
static_assert(sizeof(PsuState) == 52);
static_assert(offsetof(PsuState, outputs) == 16 && offsetof(PsuState, limits) == 36);

/// Takes over all that a status word tells.
void DecodeStatus(unsigned word, PsuState& state);
/// Whether two status words agree in all that can be switched.
bool HaveSameSwitches(unsigned word, unsigned other);

QString StateFilePath();
/// Empty when the file is missing or short. A switch that holds no valid value is off.
std::optional<PsuState> LoadStateFile();
[[nodiscard]] bool SaveStateFile(const PsuState& state);

}  // namespace qelora::psucontrol
