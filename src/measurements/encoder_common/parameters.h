#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <vector>

#include "activex/unit/unit_messages.h"
#include "frame/channel_list.h"

/// What is set about an incremental encoder, whichever program stores it and whichever engine counts.
namespace qelora::encoder {

/// The encoder's signals.
enum Input { kPhaseA, kPhaseB, kMark, kInputCount };

/// The stored block, behind its header.
struct Parameters {
  std::int32_t reserved = 1;
  std::int32_t resolution = 1000;  ///< marks per unit
  std::int32_t channels[kInputCount] = {};
  std::int32_t use_b = 0;
  std::int32_t use_mark = 0;
  std::int32_t channel_ids[kInputCount] = {frame::kUnknownChannelId, frame::kUnknownChannelId,
                                           frame::kUnknownChannelId};
  std::int32_t publish_position = 0;
  std::int32_t publish_speed = 0;
  std::int32_t invert = 0;
  std::int32_t auto_threshold = 0;
  /// The two levels of phase A. With `auto_threshold` they are the last ones measured.
  float upper_threshold = 0;
  float lower_threshold = 0;
  char16_t unit[200] = {};

  QString PositionUnit() const;
  QString SpeedUnit() const;
  /// Phase A first, then phase B and the mark as far as they are used.
  std::vector<int> ChannelsInUse() const;
};
static_assert(sizeof(Parameters) == 464);
static_assert(offsetof(Parameters, channel_ids) == 28 && offsetof(Parameters, unit) == 64);

inline constexpr char kRevolutions[] = "об.";
inline constexpr std::array kUnits = {"мм", "см", "м", "гр.", kRevolutions};
inline constexpr char kPositionName[] = "Перемещение";
inline constexpr char kSpeedName[] = "Скорость";

/// What a unit host, and likewise a control of the window, may ask for.
enum Command {
  kSetChannelA = kPhaseA,
  kSetChannelB = kPhaseB,
  kSetChannelMark = kMark,
  kSetUseB = 3,
  kSetUseMark = 4,
  kChooseUnit = 5,  ///< by its place in `kUnits`
  kSetResolution = 6,
  kReset = 7,
  kSetPublishPosition = 8,
  kSetPublishSpeed = 9,
  kSetInvert = 10,
  kSetAutoThreshold = 11,
  kSetUpperThreshold = 12,
  kSetLowerThreshold = 13,
};

struct Switch {
  Command command;
  std::int32_t Parameters::*field;
};
inline constexpr Switch kSwitches[] = {
    {kSetUseB, &Parameters::use_b},
    {kSetUseMark, &Parameters::use_mark},
    {kSetPublishPosition, &Parameters::publish_position},
    {kSetPublishSpeed, &Parameters::publish_speed},
    {kSetInvert, &Parameters::invert},
    {kSetAutoThreshold, &Parameters::auto_threshold},
};

bool PublishesTheSame(const Parameters& one, const Parameters& other);
/// Whether a count of the same signals that began under the one may go on under the other.
bool CountsTheSame(const Parameters& one, const Parameters& other);

/// Also makes each switch 0 or 1.
void Validate(Parameters& parameters);

/// Writes the parameter that the command names, if it names one. The result needs validating.
void ApplyCommand(const unit::UnitCommand& command, Parameters& parameters);

}  // namespace qelora::encoder
