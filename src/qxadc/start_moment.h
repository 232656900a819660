#pragma once

#include <chrono>

#include "qxadc/device_info.h"

/// When a module's ADC began, for those who put several modules in line.
namespace qelora::qxadc {

using StartMoment = std::chrono::steady_clock::time_point;

/// Does what `AdcStart` does, and gives the moment at which the module was told, since that is when it begins. What
/// takes time before that in the host, a late answer, and the way there and back do not count. An ADC that ran already
/// leaves it alone.
int AdcStartAt(int type, int dsp, StartMoment* moment);

/// For how long the ADC has sampled since its start, however often it has gone round its ring: not while it awaits a
/// signal or a time. What it has sampled may arrive late, and never early.
std::chrono::duration<double> SampledSinceStart(const DeviceInfoBlock& block);
/// The same as words of whole frames, as they are in its ring.
std::int64_t WordsSinceStart(const DeviceInfoBlock& block);

}  // namespace qelora::qxadc
