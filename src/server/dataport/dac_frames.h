#pragma once

#include <cstdint>
#include <span>

#include "qxadc/device_info.h"
#include "server/dataport/dac_requests.h"

namespace qelora::dataport {

/// Turns the millivolts that end at `end_time_s` into counts, and stores them in the output's place of each frame of
/// the module's buffer. `output` has an echo. A block that would reach round the buffer to frames
/// that are played before it is cut to half the buffer.
///
/// With `undo_attenuation` they are scaled up by what the attenuator takes away now; a closed one gets silence.
/// False, with nothing written, when the block comes too late or too early.
bool WriteDacFrames(std::span<std::int16_t> buffer, const qxadc::DeviceInfoBlock& module, const DacOutput& output,
                    double end_time_s, std::span<const float> millivolts, bool undo_attenuation);

}  // namespace qelora::dataport
