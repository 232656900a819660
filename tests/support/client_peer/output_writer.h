#pragma once

#include <QString>
#include <optional>
#include <span>

#include "server/dataport/dataport.h"

namespace qelora::test {

/// Queues millivolts at the DAC's rate, to begin `lead_s` after the echo's time. Returns the channel time at which they
/// begin; empty when no try succeeds.
std::optional<double> QueueSignal(dataport::CDataportCtrl& port, int dac_channel, std::span<const float> millivolts,
                                  double lead_s);

/// Plays millivolts in a circle for as long as the process lives, so that DAC frame n of the channel time is value n
/// modulo their number. Each origin of the echo that it meets is appended to `origins_path`, as a line in DAC frames.
[[noreturn]] void RepeatSignal(dataport::CDataportCtrl& port, int dac_channel, std::span<const float> millivolts,
                               const QString& origins_path);

}  // namespace qelora::test
