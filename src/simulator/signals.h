#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "simulator/plant.h"
#include "simulator/signal_context.h"
#include "simulator/terms.h"

namespace qelora::simulator {

/// The voltage of an input from sample `first` on. It does not depend on how the samples are split among calls.
///
/// Each loop that `NeedsPlant` must have one at its place in `plants`, and then the calls must follow each other
/// without a gap. Any other input may be asked for any samples.
void RenderInput(const Input& input, const SignalContext& context, std::int64_t first, std::span<double> volts,
                 std::span<std::optional<Plant>> plants = {});

}  // namespace qelora::simulator
