#pragma once

#include <cstddef>
#include <cstdint>

#include "frame/awaited_channel.h"
#include "frame/program_info.h"

namespace qelora::regulator {

inline constexpr int kStepsPerSecond = 5;
inline constexpr double kStepS = 1.0 / kStepsPerSecond;
inline constexpr int kLongestHistoryS = 4000;
inline constexpr int kDigitalLines = 14;
inline constexpr int kPwmChannels = 3;
/// The levels of a digital output, in mV.
inline constexpr double kLineHigh = 3300, kLineLow = 0;

#pragma pack(push, 4)
/// A double on a boundary of four bytes, to which a reference may still be taken.
struct PackedDouble {
  constexpr PackedDouble(double number) : value(number) {}
  constexpr operator double() const { return value; }

  double value;
};
#pragma pack(pop)

enum class OutputKind { kDac, kLine, kPwm };

struct Settings {
  OutputKind output_kind() const {
    return !output_digital ? OutputKind::kDac : pwm ? OutputKind::kPwm : OutputKind::kLine;
  }

  frame::AnsiHeader header;
  std::int32_t input_channel = 0;
  /// A DAC output, or a digital line or PWM channel of the first module.
  std::int32_t output_channel = 0;
  /// A bare name in the configuration folder.
  char16_t profile_name[200] = {};
  std::int32_t output_digital = 0;
  std::int32_t invert = 0;
  /// Otherwise the two-position law holds.
  std::int32_t pid_mode = 0;
  std::int32_t use_p = 0;
  std::int32_t use_i = 0;
  std::int32_t use_d = 0;
  PackedDouble kp = 100;
  PackedDouble ki = 0.2;
  PackedDouble kd = 1.25;
  /// The time over which the error is smoothed, in seconds.
  PackedDouble tk = 1;
  /// A DAC output gives a sine.
  std::int32_t amplitude_modulation = 0;
  std::int32_t pwm = 0;
  /// Kept and shown, but without effect.
  std::int32_t three_phase_pwm = 0;
  PackedDouble history_length_s = 60;
  /// Otherwise the profile gives the set value.
  std::int32_t hold_level = 1;
  PackedDouble set_value = 0;
  /// Also that of the sine, in Hz.
  PackedDouble pwm_frequency = 10;
  PackedDouble out_max = kLineHigh;
  PackedDouble out_min = kLineLow;
  PackedDouble tolerance = 1;
  /// In percent.
  PackedDouble duty_max = 100;
  PackedDouble duty_min = 0;
  std::int32_t input_channel_id = frame::kUnknownChannelId;
};
static_assert(sizeof(Settings) == 852);
static_assert(offsetof(Settings, output_digital) == 712 && offsetof(Settings, kp) == 736);
static_assert(offsetof(Settings, history_length_s) == 780 && offsetof(Settings, set_value) == 792);
static_assert(offsetof(Settings, input_channel_id) == 848);

inline constexpr frame::ProgramInfo kProgram{
    .name = "Regulator",
    .title = "Регулятор",
    .family = frame::Family::kOlder,
    .settings = {.file_pattern = "regul%d.cfg", .identity = frame::Identity::kAnsi, .copy_data_code = 1},
    .server = {.dac_channel = -1},
};

/// An `input` that has left the list keeps its identity: the loop must not close over whatever takes its place.
void Validate(Settings& settings, const frame::AwaitedChannel& input, const frame::ChannelList& channels);

}  // namespace qelora::regulator
