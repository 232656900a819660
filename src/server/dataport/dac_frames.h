#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <span>

#include "qxadc/device_info.h"
#include "server/dataport/dac_requests.h"

namespace qelora::dataport {

/// The module's state of this moment; empty when it is gone.
using ModuleProbe = std::function<std::optional<qxadc::DeviceInfoBlock>()>;

/// Turns the millivolts that end at `end_time_s` into counts, and stores them in the output's place of each frame of
/// the module's buffer. `output` must have an echo. A block so long that it would reach round the buffer, to frames
/// that the module has yet to play, is cut to half the buffer.
///
/// With `undo_attenuation` they are scaled up by what the attenuator takes away now; a closed one gets silence.
/// False, with nothing written, when the block comes too late or too early. The caller may be held up at any
/// point, so `probe` is asked all along: when the module has restarted, or has reached the block before all of it is
/// stored, what was stored is silenced, lest it be played a lap later, and the result is false too.
bool WriteDacFrames(std::span<std::int16_t> buffer, const qxadc::DeviceInfoBlock& module, const DacOutput& output,
                    double end_time_s, std::span<const float> millivolts, bool undo_attenuation,
                    const ModuleProbe& probe);

}  // namespace qelora::dataport
