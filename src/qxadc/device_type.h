#pragma once

#include <compare>
#include <cstdint>
#include <span>

namespace qelora::qxadc {

/// Modules have the type codes 0 to `kTypeCount` - 1 and, within a type, the numbers 0 to `kDspCount` - 1.
inline constexpr int kTypeCount = 50;
inline constexpr int kDspCount = 137;

struct Address {
  std::int32_t type = 0;
  std::int32_t dsp = 0;

  bool IsValid() const { return type >= 0 && type < kTypeCount && dsp >= 0 && dsp < kDspCount; }
  auto operator<=>(const Address&) const = default;
};

/// Earlier types have no serial number, and cannot be plugged in while the computer runs.
inline constexpr int kFirstUsbType = 8;

inline constexpr int kTypeOffsetBinary = 5;  ///< Its DAC takes offset binary: 0x8000 is 0 V.
inline constexpr int kTypeKalda2 = 9;
inline constexpr int kTypeOltra = 10;
inline constexpr int kTypeNerva = 12;  ///< Describes its own sensor.
inline constexpr int kTypeSorva = 13;
inline constexpr int kTypeKalda = 14;
inline constexpr int kTypeLirra = 15;
inline constexpr int kTypePavla = 16;
inline constexpr int kTypeQuenta = 17;
inline constexpr int kTypeRinna = 18;
inline constexpr int kTypeMossa = 19;

/// Whether modules of this type can also be reached over the network.
constexpr bool IsNetworkType(int type) {
  return type >= kTypeKalda && type <= kTypeMossa;
}

/// What the modules of a type have in common.
struct TypeTraits {
  std::span<const double> gains;  ///< By gain code.
  bool has_icp = false;
  /// These two are only what a simulated module has: ask a module's block.
  bool has_pwm = false;
  int digital_lines = 0;
};

TypeTraits TraitsOf(int type);

/// The pre-amplifier's gains by code, the same for all types.
inline constexpr double kPreamplifierGains[] = {1, 2, 4, 8, 16, 32};

/// The word of a DAC ring that means 0 V. Only samples of one word come in offset binary.
constexpr std::int16_t DacSilence(int type, int sample_words) {
  return type == kTypeOffsetBinary && sample_words == 1 ? INT16_MIN : 0;
}

/// By how many frames the signal at a DAC output trails the frames of its ring. Never negative.
int DacLatencyFrames(int type, double adc_rate_hz, double dac_rate_hz);

}  // namespace qelora::qxadc
